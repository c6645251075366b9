import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pausesFromMetadata } from '../pauses.ts'
import { cycle } from './reference-cycle.ts'

const frames = (runs: { first: number; count: number }[]) =>
  runs.flatMap(({ first, count }) => Array.from({ length: count }, (_, n) => first + n))

test("the presenter's movement turns at both ends and goes on from part to part", () => {
  assert.deepEqual(frames(cycle(4, 0, 9)), [0, 1, 2, 3, 2, 1, 0, 1, 2])
  assert.deepEqual(frames(cycle(1, 5, 3)), [0, 0, 0])
  const whole = frames(cycle(200, 0, 1500))
  assert.deepEqual([...frames(cycle(200, 0, 750)), ...frames(cycle(200, 750, 750))], whole)
  assert.ok(whole.every((frame, at) => !at || Math.abs(frame - whole[at - 1]!) === 1))
  assert.equal(cycle(200, 0, 150).length, 1)
})

test('a pause is the middle of a silence that begins and ends', () => {
  const printed = `frame:1 pts:0
lavfi.silence_end=0.5
lavfi.silence_start=1.2
lavfi.silence_start=2
lavfi.silence_end=2.5
lavfi.silence_duration=0.5
lavfi.silence_start=9`
  assert.deepEqual(pausesFromMetadata(printed), [2.25])
})
