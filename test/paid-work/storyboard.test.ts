import assert from 'node:assert/strict'
import { test } from 'node:test'
import { faults } from '../../dev/stand-ins/models/faults.ts'
import { mayCallAnew } from '../../src/page/screens/creator/making/records.ts'
import type { TaskView } from '../../src/shared/tasks/task.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { openWithTalk } from '../finished-video/talk.ts'

test('a storyboard or graphics whose answer is lost are asked for again, and paid once', async t => {
  const { host, own, mainId, fault, insight } = await openWithTalk(t)
  const config = { ...own, mainId, style: 'elements' as const, visualElements: createDefaultVisualElements() }
  const model = '/v1/chat/completions'
  const call = { endpoint: '/api/vocaret/transport', model, done: true }
  const spent = async () => (await insight()).ledger.reduce((sum, { delta }) => sum - Math.min(0, delta), 0)
  const newest = async () =>
    (await host.creationTasks(own.creationId)).find(({ operation }) => operation === 'render') as TaskView<'render'>

  await fault({ ...call, how: 'drop' })
  await assert.rejects(host.preparePackaging(config))
  const paid = await spent()
  const lost = await newest()
  assert.deepEqual([lost.status, mayCallAnew(lost)], ['unknown', false])

  await fault({ ...call, how: { delay: 0 } }) // the storyboard comes, the graphics get lost
  await fault({ ...call, how: 'drop' })
  await assert.rejects(host.resumeTask(lost.id))
  const planned = await newest()
  assert.deepEqual([planned.id, !!planned.plan, mayCallAnew(planned)], [lost.id, true, false])
  await assert.rejects(host.retryPlanning(lost.id), { message: '该任务无需重新编排' })
  await host.resumeTask(lost.id)
  assert.equal(await spent(), paid)

  // What makes no plan would be answered the same. No graphics were asked for, and none are paid.
  faults.prose = true
  await assert.rejects(host.preparePackaging({ ...config, volume: 20 }))
  const useless = await newest()
  assert.deepEqual([mayCallAnew(useless), useless.billing?.charge], [true, 0])
})
