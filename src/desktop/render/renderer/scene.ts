import type { Span } from './page/stage.ts'

// A document as the compositor sees it: layers, where each of them stands, and when its own picture changes.

/** Left, top, right and bottom in pixels of the frame. */
export type Area = [left: number, top: number, right: number, bottom: number]

/** An area with its corners rounded by an ellipse. */
export type Shape = [...Area, radiusX: number, radiusY: number]

/** Red, green, blue and alpha, up to 255. */
export type Colour = [red: number, green: number, blue: number, alpha: number]

/** How a layer stands from one frame on. */
export interface State {
  frame: number
  opacity: number // 0: neither it nor anything in it shows
  box: Area
  rushes?: boolean // too fast for an eye to see on which pixel it stands
  order: number // among its siblings; equal ones keep the order of the document
  look?: number // which of its own pictures it shows; without one it paints nothing itself
  clip?: Shape // cuts the layer with all that is in it
  inside?: Shape // cuts only what is in it
  film?: Area // where the whole picture of its video would lie
}

export interface Look {
  reach: Area // how far it is painted beyond the box, on each side
  colour?: Colour // all that there is to it
}

export interface Layer extends Span {
  parent?: number
  film?: number // which video it shows
  artwork?: number // which frame it is, among those of the document
  looks: Look[] // its own pictures
  states: State[]
}

export interface Scene {
  width: number
  height: number
  fps: number
  frames: number
  layers: Layer[] // parents before their children; the first is the whole page
}

/** The state of a layer that shows at a frame. */
export function stateAt({ first, end, states }: Layer, frame: number): State | undefined {
  if (frame < first || frame >= end) return undefined
  let [low, high] = [0, states.length - 1]
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (states[middle]!.frame <= frame) low = middle
    else high = middle - 1
  }
  const state = states[low]
  return state?.opacity ? state : undefined
}
