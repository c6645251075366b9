/*
 * Checks two rules for answers that overlap: one asked for in a scope is refused once another name
 * has been entered there, and saves under one key run one after the other, whatever their own
 * speed. Short timers bring about the overlap.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { saveInOrder } from './save-queue.ts'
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
  project.enter('b')
  await assert.rejects(failed, isStale, 'nor is its failure of interest')
  await assert.rejects(stale, isStale)
  // It had settled before `b` was entered, and entering `a` a second time hadn't made it stale.
  assert.equal(await late, 'late')
})

test('saves of one thing arrive in order, also after a failure, and only the newest is told of', async () => {
  const arrived: string[] = []
  const save = (text: string, after: number) => async () => {
    await new Promise(done => setTimeout(done, after))
    if (text === 'bad') throw new Error('disk full')
    arrived.push(text)
  }
  const answers = await Promise.allSettled([
    saveInOrder('work-1', save('one', 20)),
    saveInOrder('work-1', save('bad', 0)),
    saveInOrder('work-1', save('two', 0)),
    saveInOrder('work-2', save('other', 5)),
  ])
  // `work-2` waits for no other key and is done after 5 ms, while `two` waits behind `one` with
  // its 20 ms.
  assert.deepEqual(arrived, ['other', 'one', 'two'])
  assert.deepEqual(
    answers.map(answer => (answer.status === 'fulfilled' ? answer.value : 'failed')),
    [false, 'failed', true, true],
  )
})
