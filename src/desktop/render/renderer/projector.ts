import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { command, ffmpeg, ffprobe, isTurned } from '../../base/media.ts'
import { readFrames } from './decoder-thread.ts'
import type { Film } from './page/stage.ts'
import { start } from './programs.ts'

/** A video file as a player would show it. */
interface Footage {
  file: string
  width: number
  height: number
  matrix: 'auto' | 'bt601' | 'bt709' // how its colours are coded
  ready: boolean // they are coded like those of the finished video
}

interface Stream {
  width: number
  height: number
  sample_aspect_ratio?: string
  color_space?: string
  color_range?: string
  side_data_list?: { rotation?: number }[]
}

async function examine(file: string): Promise<Footage> {
  const entries = 'stream=width,height,sample_aspect_ratio,color_space,color_range:stream_side_data=rotation'
  const args = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', entries, '-of', 'json', file]
  const [stream] = (JSON.parse(await command(ffprobe, args)) as { streams: Stream[] }).streams
  if (!stream) throw new Error(`${file} holds no pictures`)
  const [across, down] = (stream.sample_aspect_ratio ?? '').split(':').map(Number)
  const [width, height] = [Math.round(stream.width * (across && down ? across / down : 1)), stream.height]
  // Without a mark, players go by the size.
  const matrix = stream.color_space ? 'auto' : stream.height < 720 ? 'bt601' : 'bt709'
  const ready = (stream.color_space ?? matrix) === 'bt709' && stream.color_range !== 'pc'
  return { file, matrix, ready, ...(isTurned(stream) ? { width: height, height: width } : { width, height }) }
}

/** Seconds that the last picture may stand in for missing ones: sound is often a little longer than its video. */
const HELD = 1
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
    const { ready, matrix } = this.#footage.get(film.file)!
    const colours = ready ? '' : `:in_color_matrix=${matrix}:out_color_matrix=bt709:out_range=tv`
    const scale = `${width}:${height}:flags=bicubic${colours}`
    const args = this.#reading(film, scale, ['-pix_fmt', 'yuv420p', '-f', 'rawvideo'])
    return this.#held(film, readFrames(ffmpeg, args, places, this.#signal))
  }

  /** JPEG files. */
  stills(film: Film): AsyncGenerator<Buffer> {
    const output = ['-pix_fmt', 'yuvj420p', '-c:v', 'mjpeg', '-q:v', '2', '-f', 'image2pipe']
    const scale = `in_color_matrix=${this.#footage.get(film.file)!.matrix}:out_color_matrix=bt601:out_range=pc`
    const [args, signal] = [this.#reading(film, scale, output), this.#signal]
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

  #reading({ file: name, from, first, end }: Film, scale: string, output: string[]): string[] {
    const { file } = this.#footage.get(name)!
    const early = Math.min(from, 0.5)
    // Half a millisecond covers rounded time stamps.
    const exact = `setpts=PTS-(${early}+0.0005)/TB,fps=${this.#fps}:start_time=0:round=up`
    // With more threads, its first picture comes late.
    const input = ['-v', 'error', '-threads', '3', '-ss', String(from - early), '-i', file]
    const filter = ['-an', '-vf', `${exact},scale=${scale}`]
    return [...input, ...filter, '-frames:v', String(end - first), ...output, '-']
  }

  async *#held<T>({ file }: Film, frames: AsyncGenerator<T>): AsyncGenerator<T> {
    let last: T | undefined
    for await (last of frames) yield last
    for (let held = 0; last !== undefined && held < HELD * this.#fps; held++) yield last
    throw new Error(`${file} ends before its time`)
  }
}
