import { readFile } from 'node:fs/promises'
import { inflateRawSync } from 'node:zlib'
import { within } from '../../base/within.ts'
import type { RenderHost, RenderPage } from '../render-host.ts'
import { type Drawing, kernelFile, type Surface } from './drawing.ts'
import { openEasel } from './page/easel.ts'
import type { Play } from './page/stage.ts'
import { readImages, writeArtwork } from './page/write-artwork.ts'
import { Unreadable } from './way.ts'

const AHEAD = 100 // frames
const LIMIT = 8000 // milliseconds for a frame
const PLAYERS = 2 // an artwork answers sixty times a second at most
const EASELS = 3

/** A page that plays the artworks, and what runs in their frames. */
interface Player {
  page: RenderPage
  frames: Map<number, Run>
}

type Run = RenderPage['run']

/** An artwork that doesn't answer, or fails after all. The same video can be made without it. */
export class ArtworkFault extends Error {}

/**
 * Draws what artworks show, frame by frame. Some pages play them in turn and are never painted: they only say what each
 * frame holds. Some empty pages, each with a process of its own, draw that in turn, and tell what has changed since their
 * last one.
 */
export class Studio {
  readonly #play: Play
  readonly #players: Player[]
  readonly #easels: RenderPage[]
  readonly #changes: Promise<Buffer>[] = []
  readonly #surfaces: Surface[] = []
  readonly #images = new Map<number, Promise<Record<string, string>>>() // by artwork
  readonly #kept = new Map<number, Promise<unknown>>()
  #shown = -1
  #passed = () => {}

  private constructor(play: Play, players: Player[], easels: RenderPage[]) {
    this.#play = play
    this.#players = players
    this.#easels = easels
  }

  static async open(host: RenderHost, file: string, play: Play): Promise<Studio> {
    const kernel = (await readFile(kernelFile)).toString('base64')
    const easels = Array.from({ length: EASELS }, async () => {
      const page = await host.blank()
      await page.run(openEasel, kernel, play.width, play.height)
      return page
    })
    const players = Array.from({ length: PLAYERS }, async (): Promise<Player> => {
      const page = await host.open(file)
      await page.resize(64, 64)
      await page.run(() => document.body.style.setProperty('opacity', '0', 'important'))
      return { page, frames: new Map() }
    })
    return new Studio(play, await Promise.all(players), await Promise.all(easels))
  }

  /** Begins to draw frames of the artworks, given in the order in which they will be asked for. */
  begin(wanted: { artwork: number; frame: number }[]): void {
    const settle = wanted.map((_, turn) => {
      let end = (_: Promise<Buffer>) => {}
      this.#changes.push(new Promise(resolve => (end = resolve)))
      this.#changes[turn]!.catch(() => {})
      return end
    })
    const written: Promise<string>[] = []
    const draw = async (turn: number) => {
      const text = await written[turn]!
      await this.#keep(wanted[turn]!.artwork).catch(faulty)
      const drawn = this.#easels[turn % EASELS]!.run(picture => window.easel.draw(picture), text)
      settle[turn]!(drawn.then(bytesOf, unreadable))
    }
    const play = async () => {
      for (const [turn, { artwork, frame }] of wanted.entries()) {
        while (turn > this.#shown + AHEAD) await new Promise<void>(resolve => (this.#passed = resolve))
        if (turn >= PLAYERS) await draw(turn - PLAYERS)
        const text = this.#write(this.#players[turn % PLAYERS]!, artwork, frame)
        written[turn] = within(LIMIT, text, '专属画面执行超时').catch(faulty)
        written[turn].catch(() => {}) // awaited in its turn
      }
      for (let turn = Math.max(0, wanted.length - PLAYERS); turn < wanted.length; turn++) await draw(turn)
    }
    play().catch(error => {
      const failed = Promise.reject(error)
      failed.catch(() => {}) // frames that have been drawn don't take it
      for (const end of settle) end(failed)
    })
  }

  async #write({ page, frames }: Player, artwork: number, frame: number): Promise<string> {
    const { width, height, fps } = this.#play
    const style = await page.run(seek, frame / fps, artwork)
    let run = frames.get(artwork)
    if (!run) {
      run = await page.frame(artwork)
      frames.set(artwork, run)
      if (!this.#images.has(artwork)) this.#images.set(artwork, run(readImages))
    }
    return run(writeArtwork, width, height, style).catch(unreadable)
  }

  /** Large pictures take a while, for which no artwork can be blamed. Every easel gets them once. */
  #keep(artwork: number): Promise<unknown> {
    const keep = async () => {
      const images = await this.#images.get(artwork)!
      await Promise.all(this.#easels.map(easel => easel.run(pictures => window.easel.keep(pictures), images)))
    }
    if (!this.#kept.has(artwork)) this.#kept.set(artwork, keep())
    return this.#kept.get(artwork)!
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

/** What an easel tells, as the compositor takes it. */
function bytesOf(text: string): Buffer {
  const deflated = Buffer.from(text, 'base64')
  return text ? inflateRawSync(deflated) : deflated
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
