import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ffmpeg, readStreams } from '../../base/media.ts'
import { usualColours } from '../../base/plain-picture.ts'
import { readFrames } from './decoder-thread.ts'
import type { Film } from './page/stage.ts'
import { start } from './programs.ts'

/** A video file as a player would show it. */
interface Footage {
  file: string
  width: number
  height: number
  duration: number
  matrix: 'auto' | 'bt601' | 'bt709' // how its colours are coded
  ready: boolean // they are coded like those of the finished video
  hdr: string[] // filters that bring them there
}

async function examine(file: string): Promise<Footage> {
  const { picture, width, height, duration } = await readStreams(file)
  if (!picture) throw new Error(`${file} holds no pictures`)
  const { color_space, color_range, height: lines = 0 } = picture
  // Without a mark, players go by the size.
  const matrix = color_space ? 'auto' : lines < 720 ? 'bt601' : 'bt709'
  const ready = (color_space ?? matrix) === 'bt709' && color_range !== 'pc'
  return {
    file,
    width,
    height,
    duration: Number(picture.duration) || duration,
    matrix,
    ready,
    hdr: usualColours(picture),
  }
}

/** Seconds that a talk's last picture may stand in for missing ones: sound is often a little longer than its video. */
const HELD = 1
const TALK = 'main.mp4'
const END_OF_JPEG = Buffer.from([0xff, 0xd9])

/** Decodes the videos of a document, each once and in order: at every frame the last picture that has begun by then. */
export class Projector {
  readonly #fps: number
  readonly #footage: Map<string, Footage>
  readonly #signal: AbortSignal

  private constructor(fps: number, footage: Map<string, Footage>, signal: AbortSignal) {
    this.#fps = fps
    this.#footage = footage
    this.#signal = signal
  }

  /** Needs no browser, which can start meanwhile. */
  static async load(folder: string, fps: number, signal: AbortSignal): Promise<Projector> {
    const html = await readFile(join(folder, 'index.html'), 'utf8')
    const files = new Set(Array.from(html.matchAll(/<video\b[^>]*\ssrc="([^"]+)"/g), ([, file]) => file!))
    const footage = Array.from(files, async file => [file, await examine(join(folder, file))] as const)
    return new Projector(fps, new Map(await Promise.all(footage)), signal)
  }

  sizeOf({ file }: Film): { width: number; height: number } {
    const { width, height } = this.#footage.get(file)!
    return { width, height }
  }

  /**
   * Frames in the planes of a video encoder, put into the given places: tells where each is. When none is left, the last
   * one has to stand in.
   */
  frames(
    film: Film,
    { width, height }: { width: number; height: number },
    places: Uint8Array[],
  ): AsyncGenerator<number> {
    const { ready, matrix, hdr } = this.#footage.get(film.file)!
    const colours = ready || hdr.length ? '' : `:in_color_matrix=${matrix}:out_color_matrix=bt709:out_range=tv`
    const filters = [`scale=${width}:${height}:flags=bicubic${colours}`, ...hdr]
    const args = this.#reading(film, filters, ['-pix_fmt', 'yuv420p', '-f', 'rawvideo'])
    return this.#held(film, readFrames(ffmpeg, args, places, this.#signal))
  }

  /** JPEG files. */
  stills(film: Film): AsyncGenerator<Buffer> {
    const output = ['-pix_fmt', 'yuvj420p', '-c:v', 'mjpeg', '-q:v', '2', '-f', 'image2pipe']
    const { matrix, hdr } = this.#footage.get(film.file)!
    const coded = `scale=in_color_matrix=${hdr.length ? 'bt709' : matrix}:out_color_matrix=bt601:out_range=pc`
    const [args, signal] = [this.#reading(film, [...hdr, coded], output), this.#signal]
    const stills = async function* (): AsyncGenerator<Buffer> {
      const program = start(ffmpeg, args, signal) // not before it is read, or its output could be lost
      let rest = Buffer.alloc(0)
      for await (const chunk of program.output) {
        rest = Buffer.concat([rest, chunk])
        for (let end = rest.indexOf(END_OF_JPEG); end >= 0; end = rest.indexOf(END_OF_JPEG)) {
          yield rest.subarray(0, end + 2)
          rest = rest.subarray(end + 2)
        }
      }
      await program.ended
    }
    return this.#held(film, stills())
  }

  #reading({ file: name, first, end, ...film }: Film, filters: string[], output: string[]): string[] {
    const { file, duration } = this.#footage.get(name)!
    const from = Math.max(0, Math.min(film.from, duration - 0.1 || film.from)) // after its end it still shows
    const early = Math.min(from, 0.5)
    // Half a millisecond covers rounded time stamps.
    const exact = `setpts=PTS-(${early}+0.0005)/TB,fps=${this.#fps}:start_time=0:round=up`
    // With more threads, its first picture comes late.
    const input = ['-v', 'error', '-threads', '3', '-ss', String(from - early), '-i', file]
    const filter = ['-an', '-vf', [exact, ...filters].join()]
    return [...input, ...filter, '-frames:v', String(end - first), ...output, '-']
  }

  async *#held<T>({ file }: Film, frames: AsyncGenerator<T>): AsyncGenerator<T> {
    let last: T | undefined
    for await (last of frames) yield last
    // A clip of the user's own shows its last picture until the next scene has covered it.
    const most = file === TALK ? HELD * this.#fps : Number.POSITIVE_INFINITY
    for (let held = 0; last !== undefined && held < most; held++) yield last
    throw new Error(`${file} ends before its time`)
  }
}
