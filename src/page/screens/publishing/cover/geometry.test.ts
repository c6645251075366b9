/*
 * Checks the cover geometry with worked numbers, mostly on a 1920 × 1080 picture, and then passes
 * its crops to the desktop code that turns them into pixels, so that both sides agree on what is
 * valid.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { croppedPixels } from '../../../../desktop/works/covers/cover-picture.ts'
import { type CoverKind, cropRect, formatTime, placeOf, resizeCrop, sourceFrame } from './geometry.ts'

const film = { width: 1920, height: 1080 }

/**
 * Compares only the keys that are named, within a millionth, since the fractions are floating
 * point.
 */
const near = (actual: object, expected: Record<string, number>) => {
  for (const [key, value] of Object.entries(expected))
    assert.ok(Math.abs((actual as Record<string, number>)[key]! - value) < 1e-6, `${key}: ${JSON.stringify(actual)}`)
}

test('a cover lies within its picture, however it is moved and zoomed', () => {
  near(sourceFrame(film, 'portrait'), { width: 810, height: 1080, maxZoom: 4 })
  // 40 × 3/4 is 30 wide; the shorter side may shrink to about 16 pixels, hence 30 / 16 = 1.875.
  near(sourceFrame({ width: 40, height: 40 }, 'portrait'), { width: 30, height: 40, maxZoom: 1.875 })
  near(cropRect(film, 'portrait'), { x: 0.2890625, y: 0, width: 0.421875, height: 1 })
  near(cropRect(film, 'portrait', 1, { x: 0, y: 0 }), { x: 0, y: 0 })
  assert.deepEqual(cropRect(film, 'landscape', 10), cropRect(film, 'landscape', 4))
  // The height would do, but 20 × 3/4 leaves a width of 15.
  assert.throws(() => sourceFrame({ width: 20, height: 20 }, 'portrait'), /尺寸过小/)
  assert.throws(() => sourceFrame({ width: 0, height: 20 }, 'portrait'), /无法读取/)
})

test('a pulled corner follows along the diagonal, as far as the picture goes', () => {
  const area = cropRect(film, 'portrait', 2)
  const pull = (x: number, y: number) => resizeCrop(film, 'portrait', area, 'se', { x, y })
  // The pull is projected onto the diagonal: (100 + 100 / 0.75) / (1 + 1 / 0.75²) = 84 pixels.
  near(pull(100, 100), { x: area.x, y: area.y, width: area.width + 84 / 1920 })
  near(pull(9000, 9000), { height: 1 - area.y })
  // The narrowest part is 810 / 4 = 202.5 pixels wide.
  near(pull(-9000, -9000), { width: 202.5 / 1920 })
  near(placeOf(film, 'portrait', area), { zoom: 2 })
})

test('the back end takes whatever can be chosen', () => {
  // Odd and very narrow sizes bring out rounding; the test passes if croppedPixels() throws for
  // none.
  const pictures = [film, { width: 1080, height: 1920 }, { width: 47, height: 4001 }, { width: 333, height: 41 }]
  for (const kind of ['portrait', 'landscape'] satisfies CoverKind[])
    for (const picture of pictures)
      for (const zoom of [1, 1.7, 4]) croppedPixels(picture, kind, cropRect(picture, kind, zoom, { x: 1, y: 0.3 }))
})

test('a time is read as a clock', () => {
  for (const [seconds, text] of [
    [59.9, '0:59'],
    [754, '12:34'],
    [3600, '1:00:00'],
    [3723, '1:02:03'],
    [-1, '0:00'],
    [Number.NaN, '0:00'],
  ] as const)
    assert.equal(formatTime(seconds), text)
})
