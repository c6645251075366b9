import { rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ffmpeg, probe } from '../../base/media.ts'
import { callOf } from '../../shell/connection.ts'
import type { RenderPolicy } from '../render-browser.ts'
import { RenderHost } from '../render-host.ts'
import { composed } from './composed-frames.ts'
import { encode } from './encode.ts'
import { addStyle } from './page/show.ts'
import { openStage, type Play, setStage, takeMedia } from './page/stage.ts'
import { start } from './programs.ts'
import { Projector } from './projector.ts'
import { mix } from './sound.ts'
import { Unreadable, type Way } from './way.ts'
import { whole } from './whole-frames.ts'

export interface RenderOptions extends RenderPolicy {
  dir: string // holds index.html and its media
  output: string
  fps: number
  signal: AbortSignal
  log(line: string): void
  onProgress(done: number, total: number): void
}

/** Turns a document into a video. The output appears when it is whole; whatever fails leaves nothing behind. */
export async function renderDocument(options: RenderOptions): Promise<void> {
  const { output, log } = options
  const files = { sound: `${output}.sound`, video: `${output}.new` }
  try {
    const play = await produce(composed, options, files).catch(error => {
      if (!(error instanceof Unreadable)) throw error
      log(`every frame is drawn whole: ${error.message}`)
      return produce(whole, options, files)
    })
    await validate(files.video, play)
    await rename(files.video, output)
  } finally {
    for (const file of Object.values(files)) await rm(file, { force: true })
  }
}

async function produce(
  way: Way,
  { dir, fps, gpu, workers, signal, onProgress }: RenderOptions,
  files: { sound: string; video: string },
): Promise<Play> {
  signal.throwIfAborted()
  const programs = new AbortController()
  const host = await RenderHost.start(gpu, page =>
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: callOf(takeMedia) }),
  )
  const stop = () => {
    programs.abort()
    return host.end()
  }
  signal.addEventListener('abort', stop)
  try {
    const pages = await Promise.all(Array.from({ length: workers }, () => host.open(join(dir, 'index.html'))))
    const open = async (page: (typeof pages)[0]) => {
      await page.run(addStyle)
      return page.run(openStage, fps)
    }
    const [play] = await Promise.all(pages.map(open))
    const sound = mix(play!.sounds, play!.frames / fps, name => join(dir, name), files.sound)
    const mixed = start(ffmpeg, sound, programs.signal).ended
    const projector = await Projector.load(dir, play!, programs.signal)
    await Promise.all(
      pages.map(page =>
        page.run(
          setStage,
          play!.films.map(film => projector.sizeOf(film)),
        ),
      ),
    )
    const { frames, format } = await way(play!, pages, projector)
    await mixed
    let done = 0
    async function* counted() {
      for await (const frame of frames) {
        yield frame
        onProgress(++done, play!.frames)
      }
    }
    await encode({ frames: counted(), format }, { fps, sound: files.sound, output: files.video }, programs.signal)
    return play!
  } catch (error) {
    signal.throwIfAborted()
    throw error
  } finally {
    signal.removeEventListener('abort', stop)
    await stop()
  }
}

async function validate(file: string, { width, height, frames, fps }: Play): Promise<void> {
  const media = await probe(file)
  const whole = media.audio && media.width === width && media.height === height
  if (!whole || Math.abs(media.duration - frames / fps) > 2 / fps) throw new Error('the video is not what was rendered')
}
