import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mergeCleanup } from './merge.ts'

const cases: Record<string, [current: object, before: object, after: object, merged: object]> = {
  'what was deleted is gone, although the page changed it meanwhile': [
    { works: [{ id: 'a', title: 'new' }, { id: 'b' }] },
    { works: [{ id: 'a', title: 'old' }, { id: 'b' }] },
    { works: [{ id: 'b' }] },
    { works: [{ id: 'b' }] },
  ],
  'what came meanwhile stays, what the deletion added follows': [
    { people: [{ id: 'new' }, { id: 'a' }] },
    { people: [{ id: 'a' }] },
    { people: [{ id: 'a' }, { id: 'copy' }] },
    { people: [{ id: 'new' }, { id: 'a' }, { id: 'copy' }] },
  ],
  'texts are their own identity': [
    { members: ['c', 'a', 'b'] },
    { members: ['a', 'b'] },
    { members: ['b'] },
    { members: ['c', 'b'] },
  ],
  'both sides changed one record: each keeps its own field': [
    { drafts: { p: { title: 'mine', step: 1 } } },
    { drafts: { p: { title: 'old', step: 1 } } },
    { drafts: { p: { title: 'old', step: 2 } } },
    { drafts: { p: { title: 'mine', step: 2 } } },
  ],
  'a key that the page removed meanwhile stays removed': [
    { drafts: { a: 1 } },
    { drafts: { a: 1, b: 1 } },
    { drafts: { a: 2, b: 2 } },
    { drafts: { a: 2 } },
  ],
  'a key that the deletion removed goes': [{ a: { x: 1 }, b: 1 }, { a: { x: 1 }, b: 1 }, { b: 1 }, { b: 1 }],
  'a list without identities is taken as a whole, unless the page changed it': [
    { cut: [1, 2], kept: [1, 9] },
    { cut: [1, 2], kept: [1, 2] },
    { cut: [1], kept: [1] },
    { cut: [1], kept: [1, 9] },
  ],
}

for (const [name, [current, before, after, merged]] of Object.entries(cases))
  test(name, () => {
    assert.equal(mergeCleanup(current, before, after), current, 'the live record is changed in place')
    assert.deepEqual(current, merged)
  })
