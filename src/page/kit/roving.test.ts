/*
 * Checks the list keys and the search by typing as pure functions: positions, names and times are
 * passed in, so neither a page nor a clock is needed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nextItem, typeAhead } from './roving.ts'

test('keys go round a list', () => {
  const table: [key: string, at: number, next: number | undefined][] = [
    ['ArrowDown', 2, 0],
    ['ArrowDown', -1, 0],
    ['ArrowUp', 0, 2],
    ['ArrowUp', 2, 1],
    ['Home', 2, 0],
    ['End', 0, 2],
    ['ArrowLeft', 1, undefined],
  ]
  for (const [key, at, next] of table) assert.equal(nextItem(key, at, 3), next, `${key} at ${at}`)
  assert.equal(nextItem('ArrowRight', 2, 3, 'horizontal'), 0)
  assert.equal(nextItem('End', -1, 0), undefined)
})

test('typed characters are searched for together until the hand pauses', () => {
  const names = ['Anna', 'Ben', ' amber', 'Bea']
  const search = typeAhead()
  // The search starts at index 2 and goes round.
  assert.equal(search('b', names, 1, 0), 3, 'begins behind the focused one')
  // 600 ms is within the pause, so this looks for "be".
  assert.equal(search('e', names, 3, 600), 1)
  assert.equal(search('n', names, 1, 1200), 1, 'the focused one comes last')
  // 700 ms have passed, so "ben" is forgotten.
  assert.equal(search('a', names, 1, 1900), 2, 'a new search')
  assert.equal(search('z', names, 2, 2000), undefined)
})
