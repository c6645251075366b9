/*
 * Checks the colour helpers on fixed values: which texts count as colours, the way from hex to HSV
 * and back, and the clamping of pointer positions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { colorPoint, hexToHsv, hsvToHex, normalize } from './color-values.ts'

test('only three or six digits behind a # are a colour', () => {
  for (const text of ['#ABC', ' #aabbcc ', '#AABBCC']) assert.equal(normalize(text), '#aabbcc')
  for (const text of ['abc', '#abcd', '#aabbccdd', 'white', '', null]) assert.equal(normalize(text), undefined)
})

test('colours survive the way to hue, saturation and brightness and back', () => {
  for (const color of [
    '#000000',
    '#ffffff',
    '#808080',
    '#ff0000',
    '#00ff00',
    '#0000ff',
    '#b6cba4',
    '#f0a58f',
    '#123456',
  ]) {
    const { h, s, v } = hexToHsv(color)!
    assert.equal(hsvToHex(h, s, v), color)
  }
  // Red is the highest channel, so the turn is (0 - 128/255) / 1, and the 360 added brings the
  // negative angle round to about 329.9.
  assert.deepEqual(hexToHsv('#ff0080'), { h: 360 - 60 * (128 / 255), s: 1, v: 1 })
  // Hues wrap while saturation is clamped: -30 is 330, 360 is 0, and 2 counts as 1.
  assert.equal(hsvToHex(-30, 1, 1), hsvToHex(330, 1, 1))
  assert.equal(hsvToHex(360, 2, 1), '#ff0000')
})

test('a pointer that leaves the square stays at its edge', () => {
  const box = { left: 10, top: 10, width: 100, height: 50 }
  assert.deepEqual(colorPoint(60, 35, box), { s: 0.5, v: 0.5 })
  // Pixels count downwards but brightness upwards, so the bottom edge is 0.
  assert.deepEqual(colorPoint(500, 500, box), { s: 1, v: 0 })
})
