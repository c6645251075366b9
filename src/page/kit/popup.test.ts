/*
 * Checks the placing functions with plain objects: they take every measure as an argument, so no
 * DOM is needed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Box, placeBeside, placeList } from './popup.ts'

const window = { width: 1000, height: 700 }
const box = (left: number, top: number, width = 120): Box => ({
  left,
  top,
  width,
  right: left + width,
  bottom: top + 36,
})

test('a list opens where it has room and stays inside the window', () => {
  // The button at 900 would need 1160, so left becomes 1000 - 260 - 12 = 728. At top 480 only 700
  // - 516 - 16 = 168 is left below, so the list is held by its bottom, 700 - 480 + 7 = 227.
  const table: [why: string, anchor: Box, place: object][] = [
    ['below, at least 260 wide', box(100, 100), { left: 100, width: 260, maxHeight: 340, top: 143 }],
    ['pushed in from the right edge', box(900, 100), { left: 728, width: 260, maxHeight: 340, top: 143 }],
    ['shorter where less is left', box(100, 400), { left: 100, width: 260, maxHeight: 248, top: 443 }],
    ['upwards with under 180 below', box(100, 480), { left: 100, width: 260, maxHeight: 340, bottom: 227 }],
    ['as wide as its button', box(0, 100, 500), { left: 12, width: 500, maxHeight: 340, top: 143 }],
  ]
  for (const [why, anchor, place] of table) assert.deepEqual(placeList(anchor, window), place, why)
  const low = { width: 1000, height: 200 }
  // Below leaves 88 and above only 60, so it stays at 96 + 7.
  assert.equal(placeList(box(0, 60), low).top, 103, 'downwards when there is no more room above either')
})

test('a menu lines up with its button and moves above it at the bottom', () => {
  const size = { width: 200, height: 150 }
  const menu = { align: 'right', gap: 5, edge: 8, room: 12 } as const
  assert.deepEqual(placeBeside(box(500, 100), size, window, menu), { left: 420, top: 141 })
  // 64 below is less than 150 + 12, so top is 600 - 150 - 5; left would be -80 and stops at the
  // edge.
  assert.deepEqual(placeBeside(box(0, 600), size, window, menu), { left: 8, top: 445 })
  // Above would give -135, so the top edge wins and the menu covers its button.
  assert.deepEqual(placeBeside(box(950, 20), size, { width: 1000, height: 100 }, menu), { left: 792, top: 8 })
})
