import { holds } from './drawing.ts'
import type { Picture } from './pictures.ts'
import { type Area, type Scene, type State, stateAt } from './scene.ts'

/** A layer as it shows at a frame, with all that shows in it in the order of painting. */
export interface Seen {
  layer: number
  state: State
  picture?: Picture // its own
  plays: boolean // a video does, in it
  children: Seen[]
}

export type View = (frame: number) => Seen | undefined

/** What there is to see of the page, without what lies beneath a video that fills the frame. */
export function viewOf({ layers, width, height }: Scene, shown: Map<State, Picture>): View {
  const inside = layers.map((_, index) => layers.flatMap(({ parent }, child) => (parent === index ? [child] : [])))
  const seen = (layer: number, frame: number): Seen[] => {
    const state = stateAt(layers[layer]!, frame)
    if (!state) return []
    const children = inside[layer]!.flatMap(child => seen(child, frame)).sort((a, b) => a.state.order - b.state.order)
    const plays = !!state.film || children.some(child => child.plays)
    return [{ layer, state, picture: shown.get(state), plays, children }]
  }
  return frame => {
    const [page] = seen(0, frame)
    const from = page?.children.findLastIndex(({ state }) => fills(state, [0, 0, width, height])) ?? -1
    return from < 0 ? page : { ...page!, picture: undefined, children: page!.children.slice(from) }
  }
}

const fills = ({ film, inside, opacity, clip }: State, frame: Area): boolean =>
  !!film && opacity === 1 && (!clip || holds(clip, frame)) && holds([...film, 0, 0], frame) && holds(inside!, frame)
