/*
 * Checks `refusalOf` with single and several files against different accept lists; the pattern
 * /^$/ stands for files that are taken.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refusalOf } from './file-zone.ts'

test('dropped files are held against what the field takes', () => {
  const file = (name: string, type = '') => ({ name, type })
  // The comma at the end of `video/mp4, ` leaves an empty entry, which takes everything only when
  // it is the sole one.
  const cases: [string, ReturnType<typeof file>[], RegExp][] = [
    ['.png,.jpg,.jpeg,.webp', [file('PHOTO.JPG')], /^$/],
    ['.png,.jpg,.jpeg,.webp', [file('photo.gif', 'image/gif')], /格式不支持/],
    ['video/*', [file('a.mov', 'video/quicktime')], /^$/],
    ['video/*', [file('a.mov')], /格式不支持/],
    ['video/mp4, ', [file('a.txt', 'text/plain')], /格式不支持/],
    ['', [file('anything')], /^$/],
    ['', [file('one'), file('two')], /一个文件/],
  ]
  for (const [accept, files, expected] of cases) assert.match(refusalOf(files, { accept }), expected, accept)
  assert.equal(refusalOf([file('one'), file('two')], { accept: '', several: true }), '')
})
