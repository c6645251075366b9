import { type Message, namedPart } from '../../../shared/video/message.ts'
import type { Cell, Face } from './cells.ts'
import { type Box, bottomOf, divide, inset, rightOf } from './geometry.ts'
import type { Grid } from './grid.ts'
import type { Text } from './set-text.ts'

// The strips of a stage: a heading, rows below it or columns beside each other, and the two sides of a comparison.

/** The lowest part of an upright frame runs on to its edge, behind the subtitles. */
const toEdge = (box: Box, { frame, shape, floor }: Grid): Box =>
  shape === 'wide' || bottomOf(box) < floor - 1 ? box : { ...box, height: frame.height - box.top }

const gapAbove = (tile: Box, gap: number): Box => ({ ...tile, top: tile.top + gap, height: tile.height - gap })

/** A heading over all that stands above `bottom`. */
export function headingCell({ frame, title, unit }: Grid, text: string, bottom: number, most: number): Cell {
  const tile = { left: 0, top: 0, width: frame.width, height: bottom }
  const box = { ...title, height: bottom - title.top - 2 * unit }
  return { tile, texts: [{ text, box, most }], edge: 'left', past: 'right' }
}

interface RowsLook {
  numbered?: boolean
  before?: number
  flows?: boolean
  most?: number
}

export const SEEN = 0.8 // seconds for which it pays to be large

/**
 * Rows below each other, or columns in a wide frame, as many as there are things to say. What is said takes the room of
 * all that still waits.
 */
export function rowCells(
  grid: Grid,
  area: Box,
  items: Message['items'],
  { numbered, before = 0, flows, most = items.length > 2 ? 20 : 24 }: RowsLook,
): Cell[] {
  const across = grid.shape === 'wide' && area.width > 0.8 * grid.frame.width
  const places = divide(
    area,
    items.map(() => 1),
    across,
  )
  return places.map((place, k): Cell => {
    const { text, at } = items[k]!
    const number = numbered ? String(before + k + 1) : undefined
    const rest = { ...place, width: rightOf(area) - place.left, height: bottomOf(area) - place.top }
    const next = items[k + 1]
    return {
      tile: across ? place : toEdge(place, grid),
      ...rowFace(grid, place, text, most, number),
      ...(next && next.at - at > SEEN && { large: rowFace(grid, rest, text, 1.6 * most, number) }),
      at,
      edge: 'left',
      past: 'right',
      points: flows && !across && !!next,
    }
  })
}

/** A text with its number before it, or above it where there is more height. */
function rowFace(grid: Grid, place: Box, text: string, most: number, number?: string): Face {
  const { unit, side, frame, shape } = grid
  const panel = gapAbove(shape === 'wide' ? place : toEdge(place, grid), 0.8 * unit)
  const left = place.left + (place.left < unit ? side : 3 * unit)
  const right = rightOf(place) - (rightOf(place) > frame.width - unit ? side : 3 * unit)
  const box = { left, top: place.top + 3 * unit, width: right - left, height: place.height - 5 * unit }
  if (!number) return { panel, texts: [{ text, box, most }] }
  const isTall = place.height > 0.6 * place.width
  const size = isTall
    ? Math.min(30 * unit, 0.42 * box.height)
    : Math.min(0.84 * place.height, 36 * unit, 0.4 * box.width)
  const taken = isTall ? 0.8 * size + 2 * unit : 0.6 * size + 2.4 * unit
  const say = isTall
    ? { ...box, top: box.top + taken, height: box.height - taken }
    : { ...box, left: left + taken, width: box.width - taken }
  const sign = isTall ? { ...box, height: 0.8 * size } : box
  return { panel, texts: [{ text, box: say, most, isBelow: isTall }], mark: { content: number, box: sign, size } }
}

/** The ground of one side. The second stands a little lower, and leaves the first its edge. */
function sidePanel({ frame, unit, side, shape }: Grid, place: Box, bottom: number, second: boolean): Box {
  const { left, top, width, height } = place
  if (shape === 'wide')
    return {
      left: left + (second ? unit : 0),
      width: width - unit,
      top: top + (second ? 5 * unit : 0),
      height: height - 5 * unit,
    }
  const lower = second ? 1.6 * unit : 0
  return { left: second ? side : 0, width: frame.width - side, top: top + lower, height: bottom - top - lower }
}

/** Two sides come from opposite edges, below a heading or from the top. */
export function sideCells(grid: Grid, items: Message['items'], below: boolean): Cell[] {
  const { frame, unit, side, shape, floor, body } = grid
  const wide = shape === 'wide'
  const top = below ? body.top : 0.05 * frame.height
  const area = { left: 0, top, width: frame.width, height: floor - top }
  return divide(
    area,
    items.map(() => 1),
    wide,
  ).map((place, k): Cell => {
    const { text, at } = items[k]!
    const [name, say] = namedPart(text)
    const second = k > 0
    const from = k && !wide ? place.top : below ? top : 0
    const whole = toEdge({ ...place, top: from, height: (wide ? frame.height : bottomOf(place)) - from }, grid)
    const panel = sidePanel(grid, place, bottomOf(whole), second)
    const free = { ...panel, height: Math.min(bottomOf(panel), bottomOf(place)) - panel.top }
    const inner = inset(free, second ? 4 * unit : side, 3 * unit)
    // What tells them apart is loud, and its name only says whose it is.
    const [upper, lower] = divide(inner, say ? [1, 2] : [1, 0])
    const texts: Text[] = [{ text: name, box: upper!, most: say ? 15 : 44 }]
    if (say) texts.push({ text: say, box: lower!, most: 44 })
    const mark = { content: '？', box: inner, size: Math.min(0.8 * inner.height, 56 * unit) }
    return {
      tile: whole,
      panel,
      texts,
      waits: mark,
      at,
      edge: second ? 'right' : 'left',
      past: second ? 'right' : 'left',
    }
  })
}
