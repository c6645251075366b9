import type { RenderPage } from '../render-host.ts'
import { Drawing, holds } from './drawing.ts'
import { readLayers } from './page/layers.ts'
import { addLooks } from './page/looks.ts'
import { addPlaces } from './page/places.ts'
import { paint, type Visible } from './paint.ts'
import { type Picture, type PicturePlan, planPictures } from './pictures.ts'
import { type Area, type Layer, type Scene, type State, stateAt } from './scene.ts'
import { Screen } from './screen.ts'
import { PictureSupply } from './take-pictures.ts'
import { Unreadable, type Way } from './way.ts'

const PICTURES_PER_FRAME = 4 // of more, drawing every frame whole is quicker

/** The quick way: every frame is put together from the pictures of the layers, each taken once, and the videos. */
export const composed: Way = async ({ width, height, films }, pages, projector) => {
  const [scene] = await Promise.all(pages.map(readScene))
  const plan = planPictures(scene!)
  if (plan.pictures.length > PICTURES_PER_FRAME * scene!.frames) throw new Unreadable('too much changes in it')
  const drawing = await Drawing.load()
  const supply = new PictureSupply(drawing, plan.pictures, pages)
  const screenOf = (layer: Layer) => new Screen(drawing, projector, films[layer.film!]!, layer)
  return {
    frames: composedFrames(scene!, drawing, { shown: plan.shown, supply, screenOf }),
    format: ['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', `${width}x${height}`],
  }
}

async function readScene(page: RenderPage): Promise<Scene> {
  await page.run(addPlaces)
  await page.run(addLooks)
  const scene = await page.run(readLayers).catch((error: Error) => {
    throw new Unreadable(error.message)
  })
  await page.clear()
  return scene
}

interface Sources {
  shown: PicturePlan['shown']
  supply: PictureSupply
  screenOf(layer: Layer): Screen
}

async function* composedFrames(
  { layers, width, height, frames, fps }: Scene,
  drawing: Drawing,
  { shown, supply, screenOf }: Sources,
): AsyncGenerator<Buffer> {
  const screens = new Map<number, Screen>()
  const inside = layers.map((_, index) => layers.flatMap(({ parent }, child) => (parent === index ? [child] : [])))

  async function visible(index: number, frame: number): Promise<(Visible & { order: number })[]> {
    const state = stateAt(layers[index]!, frame)
    if (!state) return []
    const picture = shown.get(state)
    const own = picture && { surface: await supply.surfaceOf(picture), place: placeOf(picture, state) }
    const film = state.film && { surface: screens.get(index)!.surface, place: state.film }
    const children = []
    for (const child of inside[index]!) children.push(...(await visible(child, frame)))
    return [{ ...state, own, film, children: children.sort((a, b) => a.order - b.order) }]
  }

  const canvas = drawing.surface([0, 0, width, height], true)
  const results = [0, 1].map(() => Buffer.alloc((width * height * 3) / 2)) // one is written while the next is made
  for (let frame = 0; frame < frames; frame++) {
    for (const [index, layer] of layers.entries()) {
      if (layer.film === undefined || frame < layer.first - fps || frame >= layer.end) continue
      if (!screens.has(index)) screens.set(index, screenOf(layer))
      if (frame >= layer.first) await screens.get(index)!.advance()
    }
    drawing.blank(canvas)
    for (const page of await visible(0, frame)) paint(drawing, canvas, uncovered(page, canvas.area))
    const result = results[frame % 2]!
    drawing.copy(canvas, result)
    yield result
    await supply.passed(frame + 1)
    for (const [index, screen] of screens) if (layers[index]!.end === frame + 1) screen.close()
  }
}

/** The page without what lies beneath a video that fills the frame. */
function uncovered(page: Visible, frame: Area): Visible {
  const from = page.children.findLastIndex(({ film, inside, opacity, clip }) => {
    const fills = film && inside && opacity === 1 && !clip
    return fills && holds([...film.place, 0, 0], frame) && holds(inside, frame)
  })
  return from < 0 ? page : { ...page, own: undefined, children: page.children.slice(from) }
}

/** Where the area of a picture comes to lie when its layer has moved or grown since it was taken. */
function placeOf({ area, box }: Picture, { box: now }: State): Area {
  const ratio = (a: number, b: number) => (a && b ? a / b : 1)
  const [x, y] = [ratio(now[2] - now[0], box[2] - box[0]), ratio(now[3] - now[1], box[3] - box[1])]
  const [left, top] = [now[0] + (area[0] - box[0]) * x, now[1] + (area[1] - box[1]) * y]
  return [left, top, left + (area[2] - area[0]) * x, top + (area[3] - area[1]) * y]
}
