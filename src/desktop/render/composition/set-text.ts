import { type Line, OPENING_MARK, poster } from '../../../shared/video/typesetting.ts'
import type { Box } from './geometry.ts'
import { clearOfWindow, type Grid } from './grid.ts'

export interface Text {
  text: string
  box: Box
  most: number // the largest type, in hundredths of the shorter side
  at?: 'top' | 'bottom' // of its box, not in the middle
  names?: true // what stands below it
}

/** A mark that opens a line hangs in the margin: half of it is empty. */
export const typeOf = ({ text, size }: Pick<Line, 'text' | 'size'>): string =>
  `font-size:${size.toFixed(2)}px${OPENING_MARK.test(text) ? ';text-indent:-.5em' : ''}`

interface SetText {
  box: Box
  lines: Line[]
}

/** How much it covers; lines beyond the second are stubs beside free ground. */
const covered = ({ lines }: SetText) =>
  lines.reduce((sum, { text, size }) => sum + text.length * size ** 2, 0) * 0.7 ** Math.max(0, lines.length - 2)

/** A text as large as its box allows, clear of the presenter's round window where that stands. */
export function setText({ text, box, most }: Text, grid: Grid): SetText {
  const boxes = clearOfWindow(box, grid).reverse() // beside the window a text stands in the middle of its ground
  const ways = (boxes.length ? boxes : [box]).map(box => ({
    box,
    lines: poster(text, box.width, box.height, most * grid.unit),
  }))
  return ways.reduce((best, way) => (covered(way) > 1.1 * covered(best) ? way : best))
}

/** The largest type in which all of these texts can stand, in hundredths of the shorter side. */
export function alike(texts: Text[], grid: Grid): number {
  const smallest = (share: number) =>
    Math.min(
      ...texts.flatMap(text => setText({ ...text, most: share * text.most }, grid).lines.map(({ size }) => size)),
    )
  return Math.max(...[1, 0.8, 0.6, 0.4].map(smallest)) / grid.unit // with less difference lines break more evenly
}
