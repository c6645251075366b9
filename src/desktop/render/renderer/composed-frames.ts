import type { RenderPage } from '../render-host.ts'
import { Drawing, type Surface } from './drawing.ts'
import { LATE } from './encode.ts'
import { readLayers } from './page/layers.ts'
import { addLooks } from './page/looks.ts'
import { addPlaces } from './page/places.ts'
import { paint, type Visible } from './paint.ts'
import { type Picture, planPictures } from './pictures.ts'
import type { Area, Layer, Scene, State } from './scene.ts'
import { Screen } from './screen.ts'
import type { Seen, View } from './seen.ts'
import type { Studio } from './studio.ts'
import { PictureSupply } from './take-pictures.ts'
import { Unreadable, type Way } from './way.ts'

const PICTURES_PER_FRAME = 4 // of more, drawing every frame whole is quicker

/** The quick way: every frame is put together from the pictures of the layers, each taken once, and the videos. */
export const composed: Way = async ({ width, height, films, fps }, pages, projector, openStudio) => {
  const [scene] = await Promise.all(pages.map(readScene))
  const plan = planPictures(scene!)
  if (plan.pictures.length > PICTURES_PER_FRAME * scene!.frames) throw new Unreadable('too much changes in it')
  const drawing = await Drawing.load()
  const isDrawn = ({ layer }: Picture) => isArtwork(scene!.layers[layer]!)
  const artworks = plan.pictures.filter(isDrawn)
  const pictures = plan.pictures.filter(picture => !picture.colour && !isDrawn(picture))
  const openedStudio = async () => {
    const studio = await openStudio()
    studio.begin(artworks.map(({ layer, frame }) => ({ frame, artwork: scene!.layers[layer]!.artwork! })))
    return studio
  }
  const studio = artworks.length ? openedStudio() : undefined
  studio?.catch(() => {}) // whoever needs it hears of the failure
  const supply = new PictureSupply(drawing, pictures, pages)
  const screenOf = (layer: Layer) => new Screen(drawing, projector, films[layer.film!]!, layer, fps)
  return {
    frames: composedFrames(scene!, drawing, { view: plan.view, supply, studio, screenOf }),
    format: ['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', `${width}x${height}`],
  }
}

const isArtwork = ({ artwork }: Layer): boolean => artwork !== undefined

async function readScene(page: RenderPage): Promise<Scene> {
  await page.run(addPlaces)
  await page.run(addLooks)
  const scene = await page.run(readLayers).catch((error: Error) => {
    throw new Unreadable(error.message)
  })
  await page.clear()
  if (scene.layers.some(isArtwork))
    await page.run(() => {
      window.__vocaretPaint = undefined // the studio draws the artwork: no other picture waits for it
    })
  return scene
}

interface Sources {
  view: View
  supply: PictureSupply
  studio?: Promise<Studio>
  screenOf(layer: Layer): Screen
}

async function* composedFrames(
  { layers, width, height, frames, fps }: Scene,
  drawing: Drawing,
  { view, supply, studio, screenOf }: Sources,
): AsyncGenerator<Uint8Array> {
  const screens = new Map<number, Screen>()

  async function withSurfaces({ layer, state, picture, children }: Seen): Promise<Visible> {
    const surfaceOf = async (picture: Picture) => {
      if (picture.colour) return drawing.plain(picture.colour)
      return isArtwork(layers[layer]!) ? (await studio!).next(drawing) : supply.surfaceOf(picture)
    }
    const own = picture && { surface: await surfaceOf(picture), place: placeOf(picture, state) }
    const surface = screens.get(layer)?.surface
    const film = state.film && surface && { surface, place: state.film }
    const visible: Visible = { ...state, own, film, children: [] }
    for (const child of children) visible.children.push(await withSurfaces(child))
    return visible
  }

  const size: Area = [0, 0, width, height]
  const canvases = Array.from({ length: LATE }, () => drawing.surface(size, true))
  const ground = new Ground(drawing, size)
  for (let frame = 0; frame < frames; frame++) {
    for (const [index, layer] of layers.entries()) {
      if (layer.film === undefined || frame < layer.first - fps || frame >= layer.end) continue
      if (!screens.has(index)) screens.set(index, screenOf(layer))
      if (frame >= layer.first) await screens.get(index)!.advance(frame)
    }
    const page = view(frame)
    const canvas = canvases[frame % canvases.length]!
    if (page) ground.paint(canvas, page, await withSurfaces(page))
    else drawing.blank(canvas)
    yield drawing.view(canvas)
    await supply.passed(frame + 1)
    for (const [index, screen] of screens) if (layers[index]!.end === frame + 1) screen.close()
  }
}

/** What lies beneath the first video rests most of the time: once it has, it is painted from a copy. */
class Ground {
  readonly #drawing: Drawing
  readonly #copy: Surface
  #copied: State[] = []
  #last: State[] = []

  constructor(drawing: Drawing, size: Area) {
    this.#drawing = drawing
    this.#copy = drawing.surface(size, true)
  }

  paint(canvas: Surface, { children }: Seen, page: Visible): void {
    const drawing = this.#drawing
    const first = children.findIndex(({ plays }) => plays)
    const beneath = first < 0 ? children.length : first
    if (!page.own && !beneath) {
      paint(drawing, canvas, page)
      return
    }
    const states = children.slice(0, beneath).flatMap(statesIn)
    const same = (others: State[]) => states.length === others.length && states.every((one, i) => one === others[i])
    if (this.#copied.length && same(this.#copied)) drawing.draw(canvas, this.#copy, canvas.area)
    else {
      drawing.blank(canvas)
      paint(drawing, canvas, { ...page, children: page.children.slice(0, beneath) })
      if (same(this.#last)) {
        drawing.draw(this.#copy, canvas, canvas.area)
        this.#copied = states
      }
      this.#last = states
    }
    if (first >= 0) paint(drawing, canvas, { ...page, own: undefined, children: page.children.slice(first) })
  }
}

const statesIn = ({ state, children }: Seen): State[] => [state, ...children.flatMap(statesIn)]

/** Where the area of a picture comes to lie when its layer has moved or grown since it was taken. */
function placeOf({ area, box }: Picture, { box: now, rushes }: State): Area {
  const ratio = (a: number, b: number) => (a && b ? a / b : 1)
  const [x, y] = [ratio(now[2] - now[0], box[2] - box[0]), ratio(now[3] - now[1], box[3] - box[1])]
  const [left, top] = [now[0] + (area[0] - box[0]) * x, now[1] + (area[1] - box[1]) * y]
  if (rushes && Math.abs(x - 1) + Math.abs(y - 1) < 1e-4) {
    // On even pixels it is laid down as it is, not mixed anew.
    const [right, down] = [left - area[0], top - area[1]].map(by => 2 * Math.round(by / 2)) as [number, number]
    return [area[0] + right, area[1] + down, area[2] + right, area[3] + down]
  }
  return [left, top, left + (area[2] - area[0]) * x, top + (area[3] - area[1]) * y]
}
