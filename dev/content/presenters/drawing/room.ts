import { type Sheet, soft } from './brush.ts'

/** Width, height and colour of a back. */
type Book = [number, number, string]

/** Books that stand side by side on a shelf, out of focus. */
export function books(s: Pick<Sheet, 'ctx' | 'scale'>, x: number, shelf: number, gap: number, row: Book[]) {
  let left = x
  for (const [width, height, colour] of row) {
    const [right, top] = [left + width, shelf - height]
    soft(s, `M ${left} ${shelf} L ${left} ${top} L ${right} ${top} L ${right} ${shelf} Z`, colour, 6, { alpha: 0.88 })
    left = right + gap
  }
}
