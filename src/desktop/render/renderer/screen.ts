import type { Drawing, Surface } from './drawing.ts'
import type { Film, Span } from './page/stage.ts'
import type { Projector } from './projector.ts'
import type { Layer } from './scene.ts'

/** Frames through which a video is read at one size. */
export interface Run extends Span {
  width: number
  height: number
}

/** Seconds of the video: finding a place in a film can take its decoder a while. */
const AHEAD = 8

const READ_AHEAD = 6 // frames

interface Reading {
  run: Run
  surfaces: Surface[]
  shown: Surface
  reel: AsyncGenerator<number> // which of the surfaces shows
}

/** Where a video plays. Its next frames are read while others are put together. */
export class Screen {
  readonly #drawing: Drawing
  readonly #projector: Projector
  readonly #film: Film
  readonly #fps: number
  readonly #runs: Run[]
  readonly #readings: Reading[] = [] // the present one, and those that are near

  constructor(drawing: Drawing, projector: Projector, film: Film, layer: Layer, fps: number) {
    this.#drawing = drawing
    this.#projector = projector
    this.#film = film
    this.#fps = fps
    this.#runs = runsOf(layer, projector.sizeOf(film), fps)
    this.#open()
  }

  get surface(): Surface {
    return this.#readings[0]!.shown
  }

  async advance(frame: number): Promise<void> {
    if (frame >= this.#readings[0]!.run.end) this.#leave()
    const reading = this.#readings[0]!
    reading.shown = reading.surfaces[(await reading.reel.next()).value]!
    // Not before the first picture has come: the encoder waits for it.
    while (this.#runs.length && frame >= this.#runs[0]!.first - AHEAD * this.#fps) this.#open()
  }

  close(): void {
    while (this.#readings.length) this.#leave()
  }

  #open(): void {
    const run = this.#runs.shift()!
    const from = this.#film.from + (run.first - this.#film.first) / this.#fps
    const place = () => this.#drawing.surface([0, 0, run.width, run.height], true)
    const surfaces = Array.from({ length: READ_AHEAD }, place)
    const places = surfaces.map(surface => this.#drawing.view(surface))
    const reel = this.#projector.frames({ ...this.#film, first: run.first, end: run.end, from }, run, places)
    this.#readings.push({ run, surfaces, shown: surfaces[0]!, reel })
  }

  #leave(): void {
    for (const surface of this.#readings.shift()!.surfaces) this.#drawing.release(surface)
  }
}

/**
 * While it keeps its size, a video is read at just that size: FFmpeg scales it beside us, and less has to be carried.
 * On the way from one size to another it is read as large as it gets, never larger than it is.
 */
function runsOf({ first, end, states }: Layer, natural: { width: number; height: number }, fps: number): Run[] {
  const even = (size: number) => Math.max(2, Math.round(size / 2) * 2)
  const spans = states.flatMap((state, i) => {
    const span = { first: state.frame, end: states[i + 1]?.frame ?? end }
    const { film } = state
    return film ? [{ ...span, width: even(film[2] - film[0]), height: even(film[3] - film[1]) }] : []
  })
  const same = (a: Run, b: Run) => a.width === b.width && a.height === b.height
  const steady = spans.reduce<Run[]>((runs, span) => {
    const last = runs.at(-1)
    if (last && same(last, span)) last.end = span.end
    else runs.push({ ...span })
    return runs
  }, [])
  const rests = (run: Run) => run.end - run.first >= fps
  const runs = steady.reduce<(Run & { steady: boolean })[]>((all, run) => {
    const last = all.at(-1)
    if (rests(run) || !last || last.steady) all.push({ ...run, steady: rests(run) })
    else
      Object.assign(last, {
        end: run.end,
        width: Math.max(last.width, run.width),
        height: Math.max(last.height, run.height),
      })
    return all
  }, [])
  if (!runs.length) return [{ first, end, width: 2, height: 2 }]
  // What isn't shown in between is passed over at the size of what was.
  return runs.map(({ width, height, steady }, i) => ({
    first: i ? runs[i]!.first : first,
    end: runs[i + 1]?.first ?? end,
    width: steady ? width : Math.min(width, even(natural.width)),
    height: steady ? height : Math.min(height, even(natural.height)),
  }))
}
