/*
 * Checks that signedIn collapses runs of blanks in a nickname and trims its end.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { signedIn } from './page-objects.ts'

test('a person is called as the page shows them, whatever blanks their name holds', () => {
  const finder = { finderUsername: 'v2_1', nickname: '小满说茶  铺 ' }
  assert.deepEqual(signedIn({ finder }), { uid: 'v2_1', name: '小满说茶 铺' })
})
