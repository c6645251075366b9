import type { Drawing, Surface } from './drawing.ts'
import type { Film } from './page/stage.ts'
import type { Projector } from './projector.ts'
import type { Layer } from './scene.ts'

/** Where a video plays. Its next frame is read while others are put together. */
export class Screen {
  readonly surface: Surface
  readonly #drawing: Drawing
  readonly #reel: AsyncGenerator<Buffer>
  #next: Promise<IteratorResult<Buffer>>

  constructor(drawing: Drawing, projector: Projector, film: Film, layer: Layer) {
    const [width, height] = decodedSize(layer, projector.sizeOf(film))
    this.surface = drawing.surface([0, 0, width, height], true)
    this.#drawing = drawing
    this.#reel = projector.frames(film, width, height)
    this.#next = this.#read()
  }

  async advance(): Promise<void> {
    const { value } = await this.#next
    this.#drawing.fill(this.surface, value)
    this.#next = this.#read()
  }

  close(): void {
    this.#drawing.release(this.surface)
  }

  #read(): Promise<IteratorResult<Buffer>> {
    const next = this.#reel.next()
    next.catch(() => {}) // only a frame that is needed can fail the render
    return next
  }
}

/** Never larger than it is shown. */
function decodedSize({ states }: Layer, natural: { width: number; height: number }): [number, number] {
  const places = states.flatMap(({ film }) => (film ? [film] : []))
  const side = (size: number, from: 0 | 1) => {
    const largest = Math.max(0, ...places.map(place => place[from + 2]! - place[from]))
    return Math.max(2, Math.round(Math.min(size, largest) / 2) * 2)
  }
  return [side(natural.width, 0), side(natural.height, 1)]
}
