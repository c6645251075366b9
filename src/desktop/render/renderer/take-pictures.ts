import { setTimeout as pause } from 'node:timers/promises'
import type { RenderPage } from '../render-host.ts'
import type { Drawing, Surface } from './drawing.ts'
import { showAlone } from './page/show.ts'
import type { Picture } from './pictures.ts'
import { rowsOf } from './png.ts'
import { Unreadable } from './way.ts'

const AHEAD = 50e6 // bytes of pictures that may wait for their frames

/** Has the pages take all pictures in the order of their use, never far ahead of the frame that is put together. */
export class PictureSupply {
  readonly #taken = new Map<Picture, Promise<Surface>>()
  readonly #drawing: Drawing
  #bytes = 0
  #frame = 0

  constructor(drawing: Drawing, pictures: Picture[], pages: RenderPage[]) {
    this.#drawing = drawing
    const last: Promise<unknown>[] = pages.map(() => Promise.resolve())
    for (const [index, picture] of pictures.entries()) {
      const turn = index % pages.length
      const taken = last[turn]!.then(() => this.#take(pages[turn]!, picture))
      taken.catch(() => {}) // whoever needs it hears of the failure
      this.#taken.set(picture, taken)
      last[turn] = taken
    }
    // The encoder has better use for the rest of the machine.
    for (const [turn, page] of pages.entries()) last[turn]!.then(() => page.close()).catch(() => {})
  }

  surfaceOf(picture: Picture): Promise<Surface> {
    return this.#taken.get(picture)!
  }

  /** Gives up the pictures that no frame from this one on shows. */
  async passed(frame: number): Promise<void> {
    this.#frame = frame
    for (const [picture, taken] of this.#taken) {
      if (picture.first >= frame) break
      if (picture.end > frame) continue
      this.#taken.delete(picture)
      this.#drawing.release(await taken)
      this.#bytes -= sizeOf(picture)
    }
  }

  async #take(page: RenderPage, picture: Picture): Promise<Surface> {
    while (this.#bytes > AHEAD && picture.first > this.#frame) await pause(20)
    const [left, top, right, bottom] = picture.area
    const box = await page.run(showAlone, picture.layer, picture.frame, left, top)
    if (box.some((side, i) => Math.abs(side - picture.box[i]!) > 0.05))
      throw new Unreadable(`layer ${picture.layer} moves when it stands alone`)
    const png = await page.picture({ x: 0, y: 0, width: right - left, height: bottom - top })
    this.#bytes += sizeOf(picture)
    return this.#drawing.fromRows(await rowsOf(png), picture.area)
  }
}

const sizeOf = ({ area: [left, top, right, bottom] }: Picture): number => (right - left) * (bottom - top) * 2.75
