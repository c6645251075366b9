import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { restoreEmptied } from './emptied-outputs.ts'
import { Engine } from './engine.ts'

test('what a power cut has emptied comes back; what is whole, missing or of somebody else is left alone', async t => {
  const root = mkdtempSync(join(tmpdir(), 'emptied-'))
  t.after(() => rmSync(root, { recursive: true }))
  const resumed: string[] = []
  const resume = async ({ state }: Engine, { payload, outputId }: Task<'music'>) => {
    resumed.push(payload.name)
    writeFileSync(state.files[outputId!]!, 'sound')
  }
  const engine = new Engine(root, { kinds: { music: { resume } } })
  const finished = async (name: string, content?: string, billingOwner?: string) => {
    const task = await engine.task('music', { name, prompt: '', duration: 30 })
    const outputId = `output-${task.id}`
    const file = join(root, `${name}.wav`)
    if (content !== undefined) writeFileSync(file, content)
    engine.register(outputId, file)
    return Object.assign(task, { status: 'succeeded', outputId, billingOwner })
  }
  await finished('one', '')
  await finished('whole', 'sound')
  await finished('removed')
  await finished('foreign', '', 'other')
  const { outputId } = await finished('two', '')
  Object.assign(await finished('the same with other subtitles'), { outputId })
  await restoreEmptied(engine, ({ billingOwner }) => !billingOwner)
  assert.deepEqual(resumed, ['two', 'one'])
  assert.equal(engine.state.tasks[1]!.status, 'download-lost')
})
