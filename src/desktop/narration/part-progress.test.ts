import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { tellWhole } from './part-progress.ts'

test('a long video moves with the part that is being made, and never back', async () => {
  const whole = { id: 'whole', operation: 'talk', status: 'running', progress: 0, talkSegments: [{}, {}], payload: {} }
  const engine = {
    state: { tasks: [whole] },
    notify: async (task: Task, _: string, change: object) => void Object.assign(task, change),
  } as never
  const after = async (segmentIndex: number, progress: number | null) => {
    await tellWhole(engine, { progress, payload: { segmentOf: 'whole', segmentIndex } } as never)
    return whole.progress
  }
  assert.deepEqual([await after(0, 50), await after(0, null), await after(0, 20), await after(1, 50)], [23, 23, 23, 68])
  whole.status = 'unknown'
  assert.equal(await after(1, 90), 68)
})
