import { type Drawing, even, isEmpty, meet, type Plain, type Surface } from './drawing.ts'
import type { Area, Shape, State } from './scene.ts'

interface Placed<S> {
  surface: S
  place: Area
}

/** A layer as it shows at one frame, with all that is in it in the order of painting. */
export interface Visible extends Pick<State, 'opacity' | 'clip' | 'inside'> {
  own?: Placed<Surface | Plain>
  film?: Placed<Surface>
  children: Visible[]
}

export function paint(drawing: Drawing, target: Surface, layer: Visible, shapes: Shape[] = []): void {
  const { opacity, clip, children } = layer
  if (!children.length || (opacity === 1 && !clip)) {
    contents(drawing, target, layer, opacity, clip ? [...shapes, clip] : shapes)
    return
  }
  // What fades or is cut as one is put together first.
  const area = clip ? meet(target.area, even(clip)) : target.area
  if (isEmpty(area)) return
  const group = drawing.surface(area)
  contents(drawing, group, layer, 1, clip ? [clip] : [])
  drawing.draw(target, group, area, opacity, shapes)
  drawing.release(group)
}

function contents(drawing: Drawing, target: Surface, layer: Visible, opacity: number, shapes: Shape[]): void {
  const { own, film, inside, children } = layer
  const within = inside ? [...shapes, inside] : shapes
  if (own) drawing.draw(target, own.surface, own.place, opacity, shapes)
  if (film) drawing.draw(target, film.surface, film.place, opacity, within)
  for (const child of children) paint(drawing, target, child, within)
}
