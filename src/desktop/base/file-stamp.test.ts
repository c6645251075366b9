import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileStamp, sameFile, stampText } from './file-stamp.ts'

test('a file is the same after a restart that has given its disk another number', () => {
  const before = fileStamp(import.meta.filename)!
  const after = { ...before, device: 1 }
  assert.equal(stampText(after), stampText(before))
  assert.ok(sameFile(after, before))
  assert.ok(!sameFile(after, { ...before, inode: 1 }))
})
