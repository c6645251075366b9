import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Drawing } from './drawing.ts'
import type { Area } from './scene.ts'

const SIZE = 96
const AREA: Area = [32, 32, 64, 64]

/** The smallest area that holds all pixels of a plane that aren't white any more, as far as one can see. */
function changed(plane: Uint8Array, width: number, white: number): number[] {
  const at = Array.from(plane.keys()).filter(i => Math.abs(plane[i]! - white) > 2)
  const [columns, rows] = [at.map(i => i % width), at.map(i => Math.floor(i / width))]
  return [Math.min(...columns), Math.min(...rows), Math.max(...columns) + 1, Math.max(...rows) + 1]
}

test('a picture changes nothing beyond its own edges, however little it is off a pixel', async () => {
  const drawing = await Drawing.load()
  const row = [0, ...Array.from({ length: 32 }, () => [200, 40, 40, 255]).flat()]
  const data = Uint8Array.from(Array.from({ length: 32 }, () => row).flat())
  const picture = drawing.fromRows({ data, bytes: 4 }, AREA)
  const film = drawing.surface(AREA, true)
  drawing.view(film).fill(60)
  const ground = drawing.surface([0, 0, SIZE, SIZE], true)

  const moves = [0, 0.003, -0.003, 2.003, 1.997, 0.01, 1, -1, 0.5, -0.5, 3.3]
  for (const [name, source] of Object.entries({ picture, film }))
    for (const [x, y] of moves.flatMap(x => moves.map(y => [x, y] as const))) {
      const place: Area = [AREA[0] + x, AREA[1] + y, AREA[2] + x, AREA[3] + y]
      drawing.blank(ground)
      drawing.draw(ground, source, place)
      const view = drawing.view(ground)
      const [luma, blue] = [SIZE ** 2, SIZE ** 2 * 1.25]
      const edges = (size: number) =>
        place.map((side, i) => (i < 2 ? Math.floor((side + 0.02) / size) : Math.ceil((side - 0.02) / size)))
      assert.deepEqual(
        [
          changed(view.subarray(0, luma), SIZE, 235),
          changed(view.subarray(luma, blue), SIZE / 2, 128),
          changed(view.subarray(blue), SIZE / 2, 128),
        ],
        [edges(1), edges(2), edges(2)],
        `${name} moved by ${x}, ${y}`,
      )
    }
})
