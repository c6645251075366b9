import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TaskView } from '../../shared/tasks/task.ts'
import { vocaretTaskState } from './task-state.ts'

const task = (fields: Partial<TaskView>) => ({ id: 't', status: 'running', ...fields }) as TaskView

test('of two copies of a task the later one is kept, and progress never goes back within an attempt', () => {
  const cases: [string, Partial<TaskView>, Partial<TaskView>, Partial<TaskView>][] = [
    ['an event that was overtaken', { eventSequence: 9, stage: 'b' }, { eventSequence: 7, stage: 'a' }, { stage: 'b' }],
    ['running after the end', { status: 'succeeded' }, { eventSequence: 9 }, { status: 'succeeded' }],
    [
      'a new attempt',
      { status: 'failed', progress: 80, eventSequence: 9 },
      { progressAttempt: 1, progress: 5 },
      { status: 'running', progress: 5 },
    ],
    [
      'the old attempt',
      { progressAttempt: 2 },
      { progressAttempt: 1, eventSequence: 99, stage: 'x' },
      { stage: undefined },
    ],
    ['less progress', { eventSequence: 1, progress: 60 }, { eventSequence: 2, progress: 40 }, { progress: 60 }],
    ['no known progress', { eventSequence: 1, progress: 60 }, { eventSequence: 2, progress: null }, { progress: null }],
    ['an older copy without numbers', { updatedAt: 5, stage: 'b' }, { updatedAt: 4, stage: 'a' }, { stage: 'b' }],
  ]
  for (const [name, before, incoming, expected] of cases) {
    const kept = vocaretTaskState.merge(task(before), task(incoming))
    for (const [field, value] of Object.entries(expected)) assert.equal(kept[field as keyof TaskView], value, name)
  }
})

test('a late list keeps what events brought meanwhile and drops what was deleted', () => {
  const list = [
    task({ id: 'new' }),
    task({ id: 'newer' }),
    task({ id: 'deleted' }),
    task({ id: 'a', eventSequence: 5 }),
  ]
  const rows = [task({ id: 'a', eventSequence: 4, stage: 'late' }), task({ id: 'b' })]
  const merged = vocaretTaskState.snapshot(list, rows, new Set(['a', 'deleted']))
  assert.deepEqual(
    merged.map(({ id, stage }) => stage ?? id),
    ['newer', 'new', 'a', 'b'],
  )
})

test('a list of what is new leaves the others, and what is known of a plan', () => {
  const list = [task({ id: 'a', plan: {} } as never), task({ id: 'b' }), task({ id: 'deleted' })]
  const rows = [task({ id: 'newer' }), task({ id: 'new' }), task({ id: 'a', stage: 'done' })]
  const merged = vocaretTaskState.news(list, rows, ['deleted'])
  assert.deepEqual(
    merged.map(({ id }) => id),
    ['newer', 'new', 'a', 'b'],
  )
  assert.deepEqual([merged[2]!.stage, 'plan' in merged[2]!], ['done', true])
})

test('a task waits for the user when nobody works on it', () => {
  const { attention } = vocaretTaskState
  assert.equal(attention(task({ status: 'interrupted', executing: true })), false)
  assert.equal(attention(task({ status: 'interrupted' })), true)
  assert.equal(attention(task({ recoveryPaused: true })), true)
  assert.equal(attention(task({ executing: true, attentionRequired: true })), true)
})
