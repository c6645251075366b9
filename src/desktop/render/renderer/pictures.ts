import { even, isEmpty, meet } from './drawing.ts'
import type { Area, Colour, Layer, Scene, State } from './scene.ts'
import { type Seen, type View, viewOf } from './seen.ts'

// Which pictures of which layers the browser has to take.

export interface Picture {
  layer: number
  frame: number // at which it is taken
  box: Area // of the layer at that frame
  area: Area // what is taken
  colour?: Colour // all that there is in the area: the browser isn't needed
  first: number // the first frame that shows it
  end: number // the frame after the last one that does
}

const RESTING = 4 // frames
const ENLARGED = 1.05 // so much larger than it was taken, a picture still looks sharp

const width = ({ box }: State) => box[2] - box[0]
const height = ({ box }: State) => box[3] - box[1]
const ratio = (a: number, b: number) => (a && b ? a / b : 1)
const join = (a: Area, b: Area): Area => [
  Math.min(a[0], b[0]),
  Math.min(a[1], b[1]),
  Math.max(a[2], b[2]),
  Math.max(a[3], b[3]),
]

export interface PicturePlan {
  pictures: Picture[] // in the order of their use
  view: View
}

export function planPictures(scene: Scene): PicturePlan {
  const shown = new Map<State, Picture>()
  for (const [index, layer] of scene.layers.entries()) {
    for (const [look, { reach, colour }] of layer.looks.entries()) {
      const uses = layer.states.filter(state => state.opacity && state.look === look)
      for (const { taken, states } of groups(layer, uses)) {
        const area = colour ? (taken.box.map(Math.round) as Area) : areaOf(scene, taken, states, reach)
        if (isEmpty(area)) continue
        const picture = { layer: index, frame: taken.frame, box: taken.box, area, colour, first: scene.frames, end: 0 }
        for (const state of states) shown.set(state, picture)
      }
    }
  }
  const view = viewOf(scene, shown)
  const pictures = new Set<Picture>()
  const moments = momentsOf(scene)
  for (const [index, moment] of moments.entries())
    for (const picture of picturesIn(view(moment))) {
      pictures.add(picture)
      picture.first = Math.min(picture.first, moment)
      picture.end = moments[index + 1] ?? scene.frames
    }
  return { pictures: [...pictures], view }
}

/** The frames at which anything changes; in between, all but the videos rests. */
function momentsOf({ layers }: Scene): number[] {
  const all = layers.flatMap(({ first, end, states }) => [first, end, ...states.map(({ frame }) => frame)])
  return [...new Set(all)].sort((a, b) => a - b)
}

const picturesIn = (seen?: Seen): Picture[] =>
  seen ? [...(seen.picture ? [seen.picture] : []), ...seen.children.flatMap(picturesIn)] : []

const endOf = (layer: Layer, state: State): number => layer.states[layer.states.indexOf(state) + 1]?.frame ?? layer.end

/** Where a layer rests, its picture is taken, so that it comes out pixel for pixel; what grows beyond gets a larger one. */
function groups(layer: Layer, uses: State[]): { taken: State; states: State[] }[] {
  if (!uses.length) return []
  const length = (state: State) => endOf(layer, state) - state.frame
  const longest = uses.reduce((best, state) => (length(state) > length(best) ? state : best))
  const largest = uses.reduce((best, state) => (width(state) > width(best) ? state : best))
  const base = length(longest) > RESTING ? longest : largest
  const grown = uses.filter(state => width(state) > width(base) * ENLARGED)
  const rest = uses.filter(state => !grown.includes(state))
  return [{ taken: base, states: rest }, ...(grown.length ? [{ taken: largest, states: grown }] : [])]
}

/** Of all that is painted, only what comes to lie in the frame at any time. */
function areaOf({ width: frameWidth, height: frameHeight }: Scene, taken: State, states: State[], reach: Area): Area {
  const { box } = taken
  const painted: Area = [box[0] - reach[0], box[1] - reach[1], box[2] + reach[2], box[3] + reach[3]]
  const windows = states.map((state): Area => {
    const [x, y] = [ratio(width(taken), width(state)), ratio(height(taken), height(state))]
    const [left, top] = [box[0] - state.box[0] * x, box[1] - state.box[1] * y]
    // What is moved mixes pixels with their neighbours.
    const more = state.box.every((side, i) => side === box[i]) ? 0 : 2
    return [left - more, top - more, left + frameWidth * x + more, top + frameHeight * y + more]
  })
  return even(meet(painted, windows.reduce(join)))
}
