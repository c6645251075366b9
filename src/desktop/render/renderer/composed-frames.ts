import type { RenderPage } from '../render-host.ts'
import { Drawing, even, isEmpty, meet, type Surface } from './drawing.ts'
import { readLayers } from './page/layers.ts'
import { addLooks } from './page/looks.ts'
import { addPlaces } from './page/places.ts'
import type { Film } from './page/stage.ts'
import { type Picture, type PicturePlan, planPictures } from './pictures.ts'
import type { Projector } from './projector.ts'
import { type Area, type Layer, type Scene, type Shape, type State, stateAt } from './scene.ts'
import { PictureSupply } from './take-pictures.ts'
import { Unreadable, type Way } from './way.ts'

/** What is visible of a layer at a frame. */
interface Node {
  layer: number
  state: State
  children: Node[]
}

const PICTURES_PER_FRAME = 4 // of more, drawing every frame whole is quicker

/** Where a video plays; its next frame is read while others are made. */
interface Screen {
  surface: Surface
  reel: AsyncGenerator<Buffer>
  next: Promise<IteratorResult<Buffer>>
}

/** The quick way: every frame is put together from the pictures of the layers, each taken once, and the videos. */
export const composed: Way = async ({ width, height, films }, pages, projector) => {
  const scenes = await Promise.all(
    pages.map(async page => {
      await page.run(addPlaces)
      await page.run(addLooks)
      const scene = await page.run(readLayers).catch((error: Error) => {
        throw new Unreadable(error.message)
      })
      await page.clear()
      return scene
    }),
  )
  const plan = planPictures(scenes[0]!)
  if (plan.pictures.length > PICTURES_PER_FRAME * scenes[0]!.frames) throw new Unreadable('too much changes in it')
  return {
    frames: composedFrames(scenes[0]!, plan, films, pages, projector),
    format: ['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', `${width}x${height}`],
  }
}

async function* composedFrames(
  scene: Scene,
  { pictures, shown }: PicturePlan,
  films: Film[],
  pages: RenderPage[],
  projector: Projector,
): AsyncGenerator<Buffer> {
  const { layers, width, height, frames, fps } = scene
  const drawing = await Drawing.load()
  const supply = new PictureSupply(drawing, pictures, pages)
  const surfaces = new Map<State, Surface>()
  const screens = new Map<number, Screen>()
  const inside = layers.map((_, index) => layers.flatMap(({ parent }, child) => (parent === index ? [child] : [])))

  function nodes(layer: number, frame: number): Node[] {
    const state = stateAt(layers[layer]!, frame)
    if (!state) return []
    const children = inside[layer]!.flatMap(child => nodes(child, frame))
    return [{ layer, state, children: children.sort((a, b) => a.state.order - b.state.order) }]
  }
  async function prepare({ state, children }: Node): Promise<void> {
    const picture = shown.get(state)
    if (picture) surfaces.set(state, await supply.surfaceOf(picture))
    for (const child of children) await prepare(child)
  }
  function paint(target: Surface, node: Node, shapes: Shape[]): void {
    const { opacity, clip } = node.state
    if (!node.children.length || (opacity === 1 && !clip))
      return content(target, node, opacity, clip ? [...shapes, clip] : shapes)
    // What fades or is cut as one is put together first.
    const area = clip ? meet(target.area, even(clip)) : target.area
    if (isEmpty(area)) return
    const group = drawing.surface(area)
    content(group, node, 1, clip ? [clip] : [])
    drawing.draw(target, group, area, opacity, shapes)
    drawing.release(group)
  }
  function content(target: Surface, { layer, state, children }: Node, opacity: number, shapes: Shape[]): void {
    const within = state.inside ? [...shapes, state.inside] : shapes
    const picture = shown.get(state)
    if (picture) drawing.draw(target, surfaces.get(state)!, placeOf(picture, state), opacity, shapes)
    if (state.film) drawing.draw(target, screens.get(layer)!.surface, state.film, opacity, within)
    for (const child of children) paint(target, child, within)
  }

  const screen = drawing.surface([0, 0, width, height], true)
  const results = [0, 1].map(() => Buffer.alloc((width * height * 3) / 2)) // one is written while the next is made
  for (let frame = 0; frame < frames; frame++) {
    for (const [index, layer] of layers.entries()) {
      if (layer.film === undefined || frame < layer.first - fps || frame >= layer.end) continue
      if (!screens.has(index)) {
        const film = films[layer.film]!
        const [across, down] = decodedSize(layer, projector.sizeOf(film))
        const reel = projector.frames(film, across, down)
        screens.set(index, { surface: drawing.surface([0, 0, across, down], true), reel, next: reel.next() })
      }
      if (frame < layer.first) continue
      const screen = screens.get(index)!
      drawing.fill(screen.surface, (await screen.next).value)
      if (frame + 1 < layer.end) screen.next = screen.reel.next()
    }
    drawing.blank(screen)
    for (const page of nodes(0, frame)) {
      await prepare(page)
      paint(screen, page, [])
    }
    const result = results[frame % 2]!
    drawing.copy(screen, result)
    yield result
    await supply.passed(frame + 1)
    surfaces.clear()
    for (const [index, { surface }] of screens) {
      if (layers[index]!.end !== frame + 1) continue
      drawing.release(surface)
      screens.delete(index)
    }
  }
}

/** Where the area of a picture comes to lie when its layer has moved or grown since it was taken. */
function placeOf({ area, box }: Picture, { box: now }: State): Area {
  const ratio = (a: number, b: number) => (a && b ? a / b : 1)
  const [x, y] = [ratio(now[2] - now[0], box[2] - box[0]), ratio(now[3] - now[1], box[3] - box[1])]
  const [left, top] = [now[0] + (area[0] - box[0]) * x, now[1] + (area[1] - box[1]) * y]
  return [left, top, left + (area[2] - area[0]) * x, top + (area[3] - area[1]) * y]
}

/** A video is never decoded larger than it is shown. */
function decodedSize({ states }: Layer, natural: { width: number; height: number }): [number, number] {
  const places = states.flatMap(({ film }) => (film ? [film] : []))
  const side = (size: number, from: 0 | 1) => {
    const largest = Math.max(0, ...places.map(place => place[from + 2]! - place[from]))
    return Math.max(2, Math.round(Math.min(size, largest) / 2) * 2)
  }
  return [side(natural.width, 0), side(natural.height, 1)]
}
