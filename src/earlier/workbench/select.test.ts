/*
 * Checks three pure functions without a browser: where a menu goes beside its trigger, what name a
 * key hashes to, and how many fields and declaration choices belong to a platform. The placing
 * function gets its height from a callback, so a fixed 500 takes the place of a drawn menu.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { choicesFor, defaultFields } from './publishing/defaults.ts'
import { hashOf } from './select.ts'
import { selectPlace } from './select-place.ts'

const trigger = (top: number, width = 300) => ({ left: 40, top, bottom: top + 36, width })
const window = { width: 1000, height: 800 }

test('a list opens where there is room, and never leaves the window', () => {
  const place = (top: number, width?: number) => selectPlace(trigger(top, width), window, () => 500)
  assert.equal(place(100)!.top, 142)
  assert.equal(place(560)!.top, 602) // 186 below are enough
  // The trigger ends at 636, which leaves 800 - 642 - 12 = 146 below, too little, so the menu goes
  // above with its height held to 320.
  assert.equal(place(600)!.top, 600 - 320 - 6)
  assert.equal(place(100, 100)!.width, 220)
  assert.equal(place(900), undefined)
  assert.equal(selectPlace(trigger(100), { width: 230, height: 800 }, () => 90)!.width, 206)
})

test('the same list has the same id after every drawing', () => {
  assert.equal(hashOf(''), (2166136261).toString(36))
  assert.equal(hashOf('a'), (0xe40c292c).toString(36)) // as everybody counts it
})

test('each platform has its settings, and its choices of a declaration', () => {
  const platforms = ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const
  assert.deepEqual(
    platforms.map(id => defaultFields(id).length),
    [7, 9, 8, 13, 14],
  )
  const declarations = platforms.slice(0, 4).map(id => choicesFor(id, 'authorDeclaration', '')!.length)
  assert.deepEqual(declarations, [6, 5, 7, 6])
  assert.deepEqual(choicesFor('bilibili', 'creationStatementId', 'gone')![0], ['', '请选择'])
})
