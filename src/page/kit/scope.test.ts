/*
 * Checks that entering another key turns pending answers, failed ones included, into stale ones,
 * while entering the same key changes nothing.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fresh, isStale, Scope } from './scope.ts'

test('an answer is dropped when what it belongs to has been left', async () => {
  const project = new Scope()
  project.enter('a')
  const answer = (value: string) => new Promise<string>(done => setTimeout(done, 5, value))
  const late = fresh(answer('late'), project)
  project.enter('a')
  assert.equal(await fresh(answer('same'), project), 'same')
  const stale = fresh(answer('stale'), project)
  const failed = fresh(Promise.reject(new Error('down')), project)
  // `late` has settled by now, as its timer began before that of `same`; the other two are still
  // pending.
  project.enter('b')
  await assert.rejects(failed, isStale, 'nor is its failure of interest')
  await assert.rejects(stale, isStale)
  assert.equal(await late, 'late')
})
