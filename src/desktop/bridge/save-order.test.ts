import assert from 'node:assert/strict'
import { test } from 'node:test'
import { savesInOrder } from './save-order.ts'

test('a save never replaces a later one of the same document', async () => {
  const saved: unknown[] = []
  let full = false
  const save = savesInOrder(async state => {
    if (full) throw new Error('ENOSPC')
    return saved.push(state)
  })
  await Promise.all([save('last', { document: 'a', number: 7 }), save('early', { document: 'a', number: 3 })])
  await save('after a reload', { document: 'b', number: 1 })
  assert.deepEqual(saved, ['last', 'after a reload'])

  full = true
  await assert.rejects(save('lost', { document: 'b', number: 9 }))
  full = false
  await save('better than nothing', { document: 'b', number: 8 })
  assert.equal(saved.length, 3)
})
