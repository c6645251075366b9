import { readFile } from 'node:fs/promises'
import { type RenderHost, type RenderPage, within } from '../render-host.ts'
import { type Drawing, kernelFile, type Surface } from './drawing.ts'
import { openEasel } from './page/easel.ts'
import type { Play } from './page/stage.ts'
import { readImages, writeArtwork } from './page/write-artwork.ts'
import { Unreadable } from './way.ts'

const AHEAD = 100 // frames
const LIMIT = 8000 // milliseconds for a frame
const EASELS = 3

type Run = RenderPage['run']

/** An artwork that doesn't answer, or fails after all. The same video can be made without it. */
export class ArtworkFault extends Error {}

/**
 * Draws what artworks show, frame by frame. One page plays them and is never painted: it only says what each frame holds.
 * Several empty pages, each with a process of its own, draw that in turn, and tell what has changed since their last turn.
 */
export class Studio {
  readonly #play: Play
  readonly #player: RenderPage
  readonly #easels: RenderPage[]
  readonly #changes: Promise<Buffer>[] = []
  readonly #surfaces: Surface[] = []
  #shown = -1
  #passed = () => {}

  private constructor(play: Play, player: RenderPage, easels: RenderPage[]) {
    this.#play = play
    this.#player = player
    this.#easels = easels
  }

  static async open(host: RenderHost, file: string, play: Play): Promise<Studio> {
    const kernel = (await readFile(kernelFile)).toString('base64')
    const easels = Array.from({ length: EASELS }, async () => {
      const page = await host.blank()
      await page.run(openEasel, kernel, play.width, play.height)
      return page
    })
    const player = await host.open(file)
    await player.resize(64, 64)
    await player.run(() => document.body.style.setProperty('opacity', '0', 'important'))
    return new Studio(play, player, await Promise.all(easels))
  }

  /** Begins to draw frames of the artworks, given in the order in which they will be asked for. */
  begin(wanted: { artwork: number; frame: number }[]): void {
    const settle = wanted.map((_, turn) => {
      let end = (_: Promise<Buffer>) => {}
      this.#changes.push(new Promise(resolve => (end = resolve)))
      this.#changes[turn]!.catch(() => {})
      return end
    })
    const frames = new Map<number, Run>()
    const play = async () => {
      for (const [turn, { artwork, frame }] of wanted.entries()) {
        while (turn > this.#shown + AHEAD) await new Promise<void>(resolve => (this.#passed = resolve))
        const text = await within(LIMIT, this.#write(artwork, frame, frames), '专属画面执行超时').catch(faulty)
        const drawn = this.#easels[turn % this.#easels.length]!.run(picture => window.easel.draw(picture), text)
        settle[turn]!(drawn.then(changes => Buffer.from(changes, 'base64'), unreadable))
      }
    }
    play().catch(error => {
      for (const end of settle) end(Promise.reject(error))
    })
  }

  async #write(artwork: number, frame: number, frames: Map<number, Run>): Promise<string> {
    const { width, height, fps } = this.#play
    const style = await this.#player.run(seek, frame / fps, artwork)
    let run = frames.get(artwork)
    if (!run) {
      run = await this.#player.frame(artwork)
      frames.set(artwork, run)
      const images = await run(readImages)
      for (const easel of this.#easels) await easel.run(pictures => window.easel.keep(pictures), images)
    }
    return run(writeArtwork, width, height, style).catch(unreadable)
  }

  /** What the next of the wanted frames shows, until as many more have been asked for as there are easels. */
  async next(drawing: Drawing): Promise<Surface> {
    const turn = ++this.#shown
    const changes = await this.#changes[turn]!
    delete this.#changes[turn]
    this.#passed()
    const { width, height } = this.#play
    const surface = (this.#surfaces[turn % this.#easels.length] ??= drawing.surface([0, 0, width, height]))
    drawing.amend(surface, changes)
    return surface
  }
}

async function seek(time: number, artwork: number): Promise<string> {
  window.__timelines!.main!.time(time)
  await window.__vocaretPaint!()
  return `clip-path:${getComputedStyle(document.querySelectorAll('iframe')[artwork]!).clipPath}`
}

/** Such artwork shows in whole pictures of the page only. */
const unreadable = (error: Error): never => {
  throw new Unreadable(error.message)
}

const faulty = (error: Error): never => {
  throw error instanceof Unreadable ? error : new ArtworkFault(error.message)
}
