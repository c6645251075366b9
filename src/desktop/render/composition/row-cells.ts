import { type Message, namedPart } from '../../../shared/video/message.ts'
import { LINE_HEIGHT } from '../../../shared/video/typesetting.ts'
import { type Cell, DIGIT, type Face } from './cells.ts'
import { SEEN } from './figure.ts'
import { type Box, bottomOf, divide, rightOf } from './geometry.ts'
import { clearOfWindow, type Grid } from './grid.ts'
import { alike, setText, type Text } from './set-text.ts'

// The strips of a stage: a heading and rows below it, or the two sides of a comparison.

/** A heading over all that stands above `bottom`. */
export function headingCell({ frame, title, unit }: Grid, text: string, bottom: number, most: number): Cell {
  const tile = { left: 0, top: 0, width: frame.width, height: bottom }
  const box = { ...title, height: bottom - title.top - 2 * unit }
  return { tile, texts: [{ text, box, most }], edge: 'left' }
}

interface RowsLook {
  numbered?: boolean
  flows?: boolean
  sides?: boolean // of a comparison: they come from opposite edges
  most?: number
}

/** The lowest ground runs on to the edge, behind the window and the subtitles. */
const toEdge = (tile: Box, { frame, floor }: Grid): Box =>
  bottomOf(tile) < floor - 1 ? tile : { ...tile, height: frame.height - tile.top }

/** From where a part begins to the end of the whole. */
const restOf = ({ left, top }: Box, whole: Box): Box => ({
  left,
  top,
  width: rightOf(whole) - left,
  height: bottomOf(whole) - top,
})

const CLEAR = 1.15 // times as large: so much is it worth to stand clear of the window
const ROW = 30 // hundredths of the shorter side: the largest type of a row
const LOUD = 1.8 // times as large as a row can be, while one of several is said

/** What is said within a moment comes together: only the last of it is loud. */
function together(items: Message['items']): (Message['items'][number] & { quiet: boolean })[] {
  let at = Number.NEGATIVE_INFINITY
  return items.map((item, k) => {
    if (item.at - at >= SEEN) at = item.at
    const next = items[k + 1]
    return { ...item, at, quiet: !!next && next.at - at < SEEN }
  })
}

/**
 * A row for each thing to say, all in the same type. They end above the window, or run on beside it where that makes
 * them larger. What is said takes the room of all that still waits, and the last one all that is left.
 */
export function rowCells(grid: Grid, area: Box, items: Message['items'], look: RowsLook): Cell[] {
  const named = !!look.sides && items.every(({ text }) => namedPart(text)[1])
  const { most = items.length > 1 ? ROW : LOUD * ROW } = look // what stands alone has the whole sheet
  const writeIn = (place: Box, k: number, size = most) =>
    write(grid, place, items[k]!, { ...look, named, most: size }, k)
  const above = clearOfWindow(area, grid).filter(({ width }) => width === area.width)
  const ways = [...above, area].map(room => {
    const places = divide(
      room,
      items.map(() => 1),
    )
    const rows = places.map((place, k) => writeIn(place, k))
    const sizes = rows[0]!.texts.map((_, n) =>
      alike(
        rows.map(({ texts }) => texts[n]!),
        grid,
      ),
    )
    return { places, rows, sizes }
  })
  const clear = items.length > 1 ? CLEAR : 0.99 // what stands alone stands in the middle
  const { places, rows, sizes } = ways.reduce((best, way) =>
    way.sizes.at(-1)! > clear * best.sizes.at(-1)! ? way : best,
  )
  const belowLine = (box: Box) => restOf({ ...box, top: box.top && box.top + 0.8 * grid.unit }, box)
  const loud = items.length > 1 ? LOUD * most : most
  return together(items).map(({ at, quiet }, k): Cell => {
    const { texts, mark } = rows[k]!
    const place = places[k]!
    const isLast = k === items.length - 1
    const rest = toEdge(restOf(place, area), grid)
    const tile = isLast ? rest : place
    const edge = look.sides && k ? 'right' : 'left'
    return {
      tile,
      panel: belowLine(tile),
      texts: texts.map((text, n) => ({ ...text, most: sizes[n]! })),
      mark,
      // What is compared ends in one size.
      ...(!(isLast && look.sides) && {
        large: { ...writeIn(restOf(place, area), k, loud), panel: belowLine(rest) },
      }),
      at,
      quiet,
      edge,
      points: look.flows && !isLast,
    }
  })
}

/** A text with its number before it. A side of a comparison has its name above. */
function write(
  grid: Grid,
  place: Box,
  { text, nth }: Message['items'][number],
  { numbered, most, named }: RowsLook & { named: boolean; most: number },
  k: number,
): Face {
  const { unit, side, frame } = grid
  const left = place.left + (place.left < unit ? side : 4 * unit)
  const right = rightOf(place) - (rightOf(place) > frame.width - unit ? side : 5 * unit)
  const top = place.top + 2.3 * unit
  const box = { left, top, width: right - left, height: Math.max(unit, bottomOf(place) - 1.5 * unit - top) }
  if (named) {
    const [name, say] = namedPart(text)
    const [upper, lower] = divide(box, [1, 2])
    return {
      texts: [
        { text: name, box: upper!, most: 11, at: 'bottom', names: true },
        { text: say, box: lower!, most, at: 'top' },
      ],
    }
  }
  if (!numbered) return { texts: [{ text, box, most }] }
  const content = String(nth ?? k + 1)
  if (box.height > box.width) return below(content, { text, box, most }, grid)
  const size = Math.min(0.84 * place.height, 26 * unit, 0.3 * box.width)
  const beside = restOf({ ...box, left: left + DIGIT * size + 2.4 * unit }, box)
  return { texts: [{ text, box: beside, most }], mark: { content, box, size } }
}

const ABOVE = 26 // hundredths of the shorter side

/** In a high place a text has all of its width, and its number stands above it. */
function below(content: string, { text, box, most }: Text, grid: Grid): Face {
  const size = ABOVE * grid.unit
  const under = { ...box, top: box.top + size, height: box.height - size }
  const set = setText({ text, box: under, most }, grid)
  const high = set.lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
  const air = (set.box.height - high) / 2
  const place = { ...under, top: under.top + air, height: under.height - air }
  return {
    texts: [{ text, box: place, most, at: 'top' }],
    mark: { content, box: { ...box, top: box.top + air, height: size }, size, above: true },
  }
}
