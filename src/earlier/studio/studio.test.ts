/*
 * Checks the small pure helpers of the studio with tables of input and expected output: directions
 * and frames of the mascot, order of shots, limits of captions and texts for sizes. Only the frame
 * player needs time, which a mocked setTimeout supplies.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { captionText } from './caption.ts'
import { moved } from './editor/edit.ts'
import { createPlayer, direction, turning } from './mascot.ts'
import { sizeText } from './storage-panel.ts'
import { styleFits } from './wizard.ts'

test('the mascot looks to where the hand is, and turns back from where it is', t => {
  const looks: [dx: number, dy: number, column: number | undefined][] = [
    [0, -100, 0],
    [100, -100, 1],
    [0, 100, 4],
    [-100, -20, 6],
    [-20, -100, 0],
    [20, 20, undefined],
  ]
  for (const [dx, dy, column] of looks) assert.equal(direction(dx, dy), column, `${dx} ${dy}`)
  assert.deepEqual(
    [turning(2, 5).frames, turning(4, 0).frames],
    [
      [2, 3, 4, 5],
      [4, 3, 2, 1, 0],
    ],
  )

  t.mock.timers.enable({ apis: ['setTimeout'] })
  const drawn: number[] = []
  const player = createPlayer((_, frame) => drawn.push(frame))
  // Frames 1 and 2 are drawn by 15 ms, as each lasts 10. The stop then has to hold back both frame
  // 3 and the -1 that marks the end.
  player.play(0, [1, 2, 3], [10, 10, 10], () => drawn.push(-1))
  t.mock.timers.tick(15)
  player.stop()
  t.mock.timers.tick(100)
  assert.deepEqual(drawn, [1, 2])
})

test('a storyboard keeps its ends, and a caption stays legible', () => {
  // String joins the array with commas; a move past either end must leave the order as it was.
  const order = (from: number, by: number) => String(moved(['a', 'b', 'c'], from, by))
  assert.deepEqual([order(0, -1), order(2, 1), order(0, 1)], ['a,b,c', 'a,b,c', 'b,a,c'])
  // 19 and 97 lie just outside the allowed 20 to 96, and the empty change shows that the base
  // style itself passes.
  const fits = [{}, { size: 19 }, { size: 97 }, { color: 'red' }].map(change =>
    styleFits({ size: 44, color: '#FFFFFF', ...change }),
  )
  assert.deepEqual(fits, [true, false, false, false])
  assert.deepEqual(['先剪根，再换水。', '……！', '字'.repeat(40)].map(captionText), [
    '先剪根再换水',
    '',
    '字'.repeat(28),
  ])
  assert.deepEqual([2.5 * 1024 ** 3, 1.5 * 1024 ** 2, 1, undefined].map(sizeText), [
    '2.50 GB',
    '1.5 MB',
    '1 KB',
    '暂不可用',
  ])
})
