/*
 * Renders the document of one folder into one file and tells its caller how it goes through
 * printed lines and the exit code. Signals and the loss of the parent process all abort the same
 * controller, whose signal is handed to the renderer. The exit code separates an ArtworkFault from
 * every other error caught here.
 */
import { parseArgs } from 'node:util'
import { ARTWORK_FAILED, progressLine } from './progress.ts'
import { policy } from './render-browser.ts'
import { renderDocument } from './renderer/render.ts'
import { ArtworkFault } from './renderer/studio.ts'

// Turns the document in a folder into a video. By hand: npm run render -- --dir DIR --output FILE

const { gpu, workers } = policy()
/**
 * Worker count and GPU use default to what the policy chose, so the options are needed only to
 * depart from it.
 */
const { values } = parseArgs({
  allowPositionals: true, // the word "render"
  options: {
    dir: { type: 'string', default: '' },
    output: { type: 'string', default: '' },
    fps: { type: 'string', default: '25' },
    quality: { type: 'string', default: 'standard' },
    workers: { type: 'string', default: String(workers) },
    'no-browser-gpu': { type: 'boolean', default: gpu === 'software' },
  },
})
const stopped = new AbortController()
for (const signal of ['SIGTERM', 'SIGINT'] as const)
  process.once(signal, () => stopped.abort(new Error(`stopped by ${signal}`)))
process.once('disconnect', () => stopped.abort(new Error('nobody waits for the video any more')))
// Listening for "disconnect" makes Node keep the channel open, and with it the process. Released
// after the listener is added, it no longer delays the exit; without a parent there is no channel.
process.channel?.unref()

try {
  const { dir, output, quality } = values
  if (!dir || !output) throw new Error('usage: --dir DIR --output FILE [--fps 25] [--workers 1|2] [--no-browser-gpu]')
  if (quality !== 'standard') throw new Error(`there is no quality "${quality}"`)
  // Below zero, so that 0 percent is printed too. Of 1000 frames, 10 to 19 all give 1 percent and
  // print one line.
  let told = -1
  await renderDocument({
    dir,
    output,
    fps: Number(values.fps),
    workers: values.workers === '2' ? 2 : 1,
    gpu: values['no-browser-gpu'] ? 'software' : 'auto',
    signal: stopped.signal,
    log: console.log,
    onFrame(done, total) {
      const percent = Math.floor((100 * done) / total)
      if (percent > told) console.log(progressLine('capture', done, total))
      told = percent
    },
  })
  console.log('artifact validated')
  console.log('Render complete')
} catch (error) {
  console.error(error)
  // Setting the code instead of exiting lets pending output be written first.
  process.exitCode = error instanceof ArtworkFault ? ARTWORK_FAILED : 1
}
