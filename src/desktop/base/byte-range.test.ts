import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rangeFor } from './byte-range.ts'

test('a player gets the part that it asks for, as far as there is one', () => {
  const whole = { start: 0, end: 299 }
  for (const [header, part] of [
    ['bytes=0-', whole],
    ['BYTES=0- ', whole],
    ['bytes=10-19', { start: 10, end: 19 }],
    ['bytes=290-999', { start: 290, end: 299 }],
    ['bytes=-500', whole],
    ['bytes=-1', { start: 299, end: 299 }],
    ...['bytes=-0', 'bytes=500-', 'bytes=5-3', 'bytes=-', 'bytes=0-1,5-6', 'bytes=a-b', ''].map(
      header => [header, undefined] as const,
    ),
  ] as const)
    assert.deepEqual(rangeFor(header, 300), part, header)
  assert.equal(rangeFor('bytes=0-', 0), undefined)
})
