import assert from 'node:assert/strict'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { until } from '../../../test/until.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { BackgroundWork } from './background-work.ts'

test('a video that was asked for before a restart goes on, for whoever asked for it', async t => {
  const resumed: string[] = []
  const { engine, account } = await openWorkshop(t, {
    talk: { resume: async (_, { id }) => void resumed.push(id) },
  })
  const ask = async (speechId: string, fields: Partial<Task<'talk'>> = {}) => {
    const task = await engine.task('talk', { projectId: 'p', characterId: 'c', speechId })
    return Object.assign(task, { billingOwner: account.user?.id, ...fields }).id
  }
  await ask('others', { billingOwner: 'someone else' })
  await ask('deleted', { detached: true })
  await ask('sent', { status: 'unknown', submitted: true })
  const mine = await ask('mine')
  const background = new BackgroundWork(engine)
  background.start()
  t.after(() => background.stop())
  await until('it goes on', () => resumed.length)
  assert.deepEqual(resumed, [mine])
})
