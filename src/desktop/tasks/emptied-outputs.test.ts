import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { reopenEmptied } from './emptied-outputs.ts'
import { Engine } from './engine.ts'

test('what a power cut has emptied is open again; what is whole, missing or of somebody else stays as it is', async t => {
  const root = mkdtempSync(join(tmpdir(), 'emptied-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const finished = async (name: string, content: string | undefined, extra: Partial<Task> = {}) => {
    const task = await engine.task('music', { name, prompt: '', duration: 30 })
    const file = join(root, `${name}.wav`)
    if (content !== undefined) writeFileSync(file, content)
    engine.register(`output-${task.id}`, file)
    return Object.assign(task, { status: 'succeeded', outputId: `output-${task.id}` }, extra)
  }
  const tasks = [
    await finished('fetched again', '', { remoteId: '1' }),
    await finished('made again', ''),
    await finished('whole', 'sound'),
    await finished('removed', undefined),
    await finished('foreign', '', { billingOwner: 'other' }),
  ]
  await reopenEmptied(engine, ({ billingOwner }) => !billingOwner)
  const statuses = ['download-lost', 'unknown', 'succeeded', 'succeeded', 'succeeded']
  assert.deepEqual(
    tasks.map(({ status }) => status),
    statuses,
  )
})
