import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allowed, label, options } from './music-duration.ts'

test('music is offered up to the length that the service makes', () => {
  const offered = (max_duration?: number) => options({ max_duration }).join(' ')
  assert.equal(offered(), '30 60 90 120')
  assert.equal(offered(0), '30 60 90 120')
  assert.equal(offered(100), '30 60 90')
  assert.equal(offered(1000), '30 60 90 120 150 180 240 300')
  assert.equal(offered(20), '')
  assert.deepEqual([allowed(120), allowed(150), allowed(45)], [true, false, false])
  assert.deepEqual([30, 60, 90, 150, 240].map(label), ['30秒', '1分钟', '1分30秒', '2分30秒', '4分钟'])
})
