import '../../../../test/page/connect.ts'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chapterAt } from './chapters.ts'

test('the tab follows what is read', () => {
  const tops = [0, 200, 900, 1000]
  const cases: [scrolled: number, range: number, chapter: number][] = [
    [0, 700, 0],
    [171, 700, 0],
    [172, 700, 1],
    [696, 700, 1],
    [697, 700, 3], // the last one can't come to the top
    [0, 0, 0], // a page that needs no scrolling
  ]
  for (const [scrolled, range, chapter] of cases) assert.equal(chapterAt(tops, scrolled, range), chapter, `${scrolled}`)
})
