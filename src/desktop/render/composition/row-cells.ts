import type { Cell } from './cells.ts'
import { type Box, bottomOf, divide, inset, rightOf } from './geometry.ts'
import type { Grid } from './grid.ts'
import { type Content, element } from './markup.ts'
import { type Message, namedPart } from './message.ts'
import type { Text } from './set-text.ts'

// The strips of a stage: a heading, rows below it or columns beside each other, and the two sides of a comparison.

const tick: Content = element('svg', { viewBox: '0 0 24 24' }, element('path', { d: 'M3 13l6 6L21 5' }))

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
  mark?: Message['mark']
  flows?: boolean
  most?: number
}

/** Rows below each other, or columns in a wide frame, as many as there are things to say. */
export function rowCells(
  grid: Grid,
  area: Box,
  items: Message['items'],
  { mark, flows, most = items.length > 2 ? 20 : 24 }: RowsLook,
): Cell[] {
  const { unit, side, shape } = grid
  const across = shape === 'wide' && area.width > 0.8 * grid.frame.width
  return divide(
    area,
    items.map(() => 1),
    across,
  ).map((place, k): Cell => {
    const { text, at } = items[k]!
    const tile = across ? place : toEdge(place, grid)
    const panel = gapAbove(tile, 0.8 * unit)
    const padLeft = place.left < unit ? side : 3 * unit
    const padRight = rightOf(place) > grid.frame.width - unit ? side : 3 * unit
    const inner = {
      left: place.left + padLeft,
      top: place.top + (across ? 4 : 2) * unit,
      width: place.width - padLeft - padRight,
      height: place.height - (across ? 7 : 3) * unit,
    }
    if (!mark) return { tile, panel, texts: [{ text, box: inner, most }], at, edge: 'left', past: 'right' }
    const size = across
      ? Math.min(30 * unit, 0.42 * inner.height)
      : Math.min((flows ? 0.84 : 1.1) * place.height, (flows ? 30 : 36) * unit, 0.4 * inner.width)
    const content = mark === 'tick' ? tick : String(k + 1)
    const sign = across
      ? { ...inner, height: 0.8 * size }
      : { ...inner, top: place.top + 0.8 * unit, height: place.height - 0.8 * unit }
    const taken = 0.6 * size + 2.4 * unit
    const say = across
      ? { ...inner, top: inner.top + 0.8 * size + 2 * unit, height: inner.height - 0.8 * size - 2 * unit }
      : { ...inner, left: inner.left + taken, width: inner.width - taken }
    return {
      tile,
      panel,
      texts: [{ text, box: say, most }],
      mark: { content, box: sign, size },
      at,
      edge: 'left',
      past: 'right',
      points: flows && !across && k < items.length - 1,
    }
  })
}

/** Two sides come from opposite edges. */
export function sideCells(grid: Grid, items: Message['items']): Cell[] {
  const { frame, unit, side, shape, floor } = grid
  const wide = shape === 'wide'
  const top = 0.05 * frame.height
  const area = { left: 0, top, width: frame.width, height: floor - top }
  return divide(
    area,
    items.map(() => 1),
    wide,
  ).map((place, k): Cell => {
    const { text, at } = items[k]!
    const [name, say] = namedPart(text)
    const second = k > 0
    const whole = wide
      ? { ...place, top: 0, height: frame.height }
      : toEdge(k ? place : { ...place, top: 0, height: place.height + top }, grid)
    const shift = side
    const panel: Box = wide
      ? {
          left: place.left + (second ? unit : 0),
          width: place.width - unit,
          top: place.top + (second ? 5 * unit : 0),
          height: place.height - 5 * unit,
        }
      : {
          left: second ? shift : 0,
          width: frame.width - shift,
          top: place.top + (second ? 1.6 * unit : 0),
          height: bottomOf(whole) - place.top - (second ? 1.6 * unit : 0),
        }
    const free = { ...panel, height: Math.min(bottomOf(panel), bottomOf(place)) - panel.top }
    const inner = inset(free, second ? 4 * unit : side, 3 * unit)
    const [upper, lower] = divide(inner, say ? [1.25, 1] : [1, 0])
    const texts: Text[] = [{ text: name, box: upper!, most: 44 }]
    if (say) texts.push({ text: say, box: lower!, most: 14 })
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
