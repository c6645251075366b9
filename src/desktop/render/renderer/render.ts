import { join } from 'node:path'
import { rename, rm } from '../../base/files.ts'
import { ffmpeg, probe } from '../../base/media.ts'
import type { RenderPolicy } from '../render-browser.ts'
import { Unpainted } from '../render-host.ts'
import { composed } from './composed-frames.ts'
import { encode, merge } from './encode.ts'
import { openDocument, startHost } from './open-document.ts'
import type { Play } from './page/stage.ts'
import { start } from './programs.ts'
import { mix } from './sound.ts'
import { ArtworkFault, Studio } from './studio.ts'
import { Unreadable, type Way } from './way.ts'
import { whole } from './whole-frames.ts'

export interface RenderOptions extends RenderPolicy {
  dir: string // holds index.html and its media
  output: string
  fps: number
  signal: AbortSignal
  log(line: string): void
  onFrame(done: number, total: number): void
}

/** The browser went away in the middle. */
class BrowserLost extends Error {}

/** Turns a document into a video. The output appears when it is whole; whatever fails leaves nothing behind. */
export async function renderDocument(options: RenderOptions): Promise<void> {
  const { output, log } = options
  const files = { film: `${output}.film`, sound: `${output}.sound`, video: `${output}.new` }
  try {
    const make = () =>
      produce(composed, options, files).catch(error => {
        if (!(error instanceof Unreadable)) throw error
        log(`every frame is drawn whole: ${error.message}`)
        return produce(whole, options, files)
      })
    // An artwork has been played through before: it is the machine that was too busy.
    const play = await make().catch(error => {
      if (!(error instanceof BrowserLost || error instanceof ArtworkFault)) throw error
      log(`once more: ${error.message}`)
      return make()
    })
    await validate(files.video, play)
    await rename(files.video, output)
  } finally {
    for (const file of Object.values(files)) await rm(file, { force: true })
  }
}

async function produce(
  way: Way,
  options: RenderOptions,
  files: Record<'film' | 'sound' | 'video', string>,
): Promise<Play> {
  const { dir, fps, signal, onFrame } = options
  const programs = new AbortController()
  const host = await startHost(options.gpu)
  const stop = () => {
    programs.abort()
    return host.end()
  }
  signal.addEventListener('abort', stop)
  try {
    signal.throwIfAborted()
    const { play, pages, projector } = await openDocument(host, options, programs.signal)
    const reel = await way(play, pages, projector, () => Studio.open(host, join(dir, 'index.html'), play))
    const sound = mix(play.sounds, play.frames / fps, name => join(dir, name), files.sound)
    const mixed = start(ffmpeg, sound, programs.signal).ended
    const target = { fps, output: files.film, onFrame: (done: number) => onFrame(done, play.frames) }
    await Promise.all([mixed, encode(reel, target, programs.signal)])
    await Promise.all([merge(files.film, files.sound, files.video, programs.signal), host.end()])
    return play
  } catch (error) {
    signal.throwIfAborted() // what it breaks off fails in many ways
    const { message } = error as Error
    if (host.isLost) throw new BrowserLost(message)
    throw error instanceof Unpainted ? new ArtworkFault(message) : error
  } finally {
    signal.removeEventListener('abort', stop)
    await stop()
  }
}

async function validate(file: string, { width, height, frames, fps }: Play): Promise<void> {
  const media = await probe(file)
  const fits = media.audio && media.width === width && media.height === height
  if (!fits || Math.abs(media.duration - frames / fps) > 2 / fps) throw new Error('the video is not what was rendered')
}
