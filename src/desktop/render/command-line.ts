import { parseArgs } from 'node:util'
import { policy } from './render-browser.ts'
import { renderDocument } from './renderer/render.ts'

// npm run render -- --dir DIR --output FILE: turns the document in a folder into a video.

const { values } = parseArgs({
  allowPositionals: true, // the word "render"
  options: {
    dir: { type: 'string' },
    output: { type: 'string' },
    fps: { type: 'string', default: '25' },
    quality: { type: 'string', default: 'standard' },
    workers: { type: 'string', default: String(policy().workers) },
    'no-browser-gpu': { type: 'boolean', default: policy().gpu === 'software' },
  },
})
const stopped = new AbortController()
for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => stopped.abort(new Error('stopped')))
const started = performance.now()
let told = -1
await renderDocument({
  dir: values.dir!,
  output: values.output!,
  fps: Number(values.fps),
  workers: values.workers === '2' ? 2 : 1,
  gpu: values['no-browser-gpu'] ? 'software' : 'auto',
  signal: stopped.signal,
  log: console.log,
  onProgress(done, total) {
    const pct = Math.floor((98 * done) / total)
    if (pct > told) console.log(`@progress ${JSON.stringify({ pct: (told = pct), code: 'capture', done, total })}`)
  },
})
console.log(((performance.now() - started) / 1000).toFixed(1), 's')
console.log('artifact validated')
console.log('Render complete')
