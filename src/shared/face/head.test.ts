/*
 * Checks headOf with two places of one face, a stranger and an unsure face.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FoundFace } from './face-finder.ts'
import { headOf } from './head.ts'

test('of two people the head is that of one, and it holds all that this one moves', () => {
  const face = (x: number, more = {}): FoundFace => ({
    score: 0.9,
    x,
    y: 200,
    size: 100,
    mouth: { x, y: 220 },
    ...more,
  })
  const frame = { width: 1000, height: 500 }
  // Left is 300 - 62 = 238 and right 330 + 62 = 392: middle 0.315, width 0.154 of 1000.
  const alone = headOf([face(300), face(330)], frame)!
  assert.deepEqual([alone.x, alone.width], [0.315, 0.154])
  assert.deepEqual(headOf([face(300), face(700), face(330)], frame), alone)
  assert.equal(headOf([face(300, { score: 0.4 })], frame), undefined)
})
