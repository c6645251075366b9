import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sampleTimes, samplingSize } from './face-check.ts'

test('a video is looked at in five places, at a size that is quickly read', () => {
  const rounded = (duration: number) => sampleTimes(duration).map(time => Math.round(time * 1000) / 1000)
  assert.deepEqual(rounded(10), [0.8, 2.8, 5, 7.2, 9])
  assert.deepEqual(rounded(0.2), [0.016, 0.056, 0.1, 0.144, 0.17])
  assert.deepEqual(samplingSize(1920, 1080), [640, 360])
  assert.deepEqual(samplingSize(480, 270), [480, 270])
})
