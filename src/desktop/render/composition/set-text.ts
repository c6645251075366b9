import { type Line, poster } from '../../../shared/video/typesetting.ts'
import type { Box } from './geometry.ts'
import { clearOfWindow, type Grid } from './grid.ts'

export interface Text {
  text: string
  box: Box
  most: number // the largest type, in hundredths of the shorter side
  isBelow?: boolean // what it belongs to, and so at the top of its box
}

interface SetText {
  box: Box
  lines: Line[]
}

const covered = ({ lines }: SetText) => lines.reduce((sum, { text, size }) => sum + text.length * size ** 2, 0)

/** A text as large as its box allows, clear of the presenter's round window where that stands. */
export function setText({ text, box, most }: Text, grid: Grid, window: boolean): SetText {
  const boxes = window ? clearOfWindow(box, grid) : [box]
  const ways = (boxes.length ? boxes : [box]).map(box => ({
    box,
    lines: poster(text, box.width, box.height, most * grid.unit),
  }))
  return ways.reduce((best, way) => (covered(way) > 1.1 * covered(best) ? way : best))
}
