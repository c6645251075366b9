import assert from 'node:assert/strict'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import type { LocalBilling } from '../../shared/tasks/local-billing.ts'
import type { Operation, Task } from '../../shared/tasks/task.ts'
import { taskKinds } from '../task-kinds.ts'
import type { TaskKinds } from './kinds.ts'
import { canRecover, canRecoverLocalBilling, dependsOn, isDriven } from './recovery-rules.ts'
import { TaskRecovery } from './task-recovery.ts'

const MUSIC = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }

const TRANSPORT = '/api/vocaret/transport'

async function open(t: test.TestContext, resume: (task: Task) => Promise<unknown> = async () => {}) {
  const resumed: string[] = []
  const kind = {
    capability: () => 'SPEECH' as const,
    resume: async (_: unknown, task: Task) => {
      resumed.push(task.id)
      return resume(task)
    },
    service: 'audio' as const,
  }
  const kinds: TaskKinds = { speech: kind, talk: kind, align: kind }
  const workshop = await openWorkshop(t, kinds)
  const { engine, account } = workshop
  const store = async (operation: Operation, fields: Partial<Task> = {}, payload: Partial<Task['payload']> = {}) => {
    const task = (await engine.task('music', { ...MUSIC, ...payload }, { fresh: true })) as Task
    Object.assign(task.payload, payload) // the route too, which the store would decide itself
    return Object.assign(task, { operation, status: 'unknown', billingOwner: account.user?.id, ...fields })
  }
  return { ...workshop, store, resumed, recovery: new TaskRecovery(engine) }
}

test('open work of the account is asked for, two pieces at a time', async t => {
  const { store, resumed, recovery, account } = await open(t)
  const open3 = [
    await store('speech', { remoteId: 'a' }),
    await store('talk', { remoteId: 'b' }),
    await store('align', { remoteId: 'c' }),
  ]
  await store('talk', { submitted: true }) // sent, and never known by an id
  await store('talk', { remoteId: 'd', billingOwner: 'someone else' })
  await store('talk', { remoteId: 'e', recoveryPaused: true })
  await Promise.all(recovery.tick())
  assert.equal(resumed.length, 2)
  for (const task of open3) if (resumed.includes(task.id)) task.status = 'succeeded'
  await Promise.all(recovery.tick())
  assert.deepEqual(resumed.toSorted(), open3.map(({ id }) => id).toSorted())
  await account.logout()
  assert.deepEqual(recovery.tick(), [])
})

test('a service that does not answer is asked ever more rarely, and no longer after the sixth time', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const { store, recovery } = await open(t, async () => Promise.reject(new Error('忙')))
  const task = await store('speech', { remoteId: 'a' })
  const waits: number[] = []
  for (let round = 0; round < 6; round++) {
    await Promise.all(recovery.tick())
    const wait = recovery.retries.get(task.id)!.after - Date.now()
    waits.push(wait / 1000)
    t.mock.timers.tick(wait - 1)
    assert.deepEqual(recovery.tick(), [])
    t.mock.timers.tick(1)
  }
  assert.deepEqual(waits, [10, 20, 40, 60, 60, 60])
  assert.deepEqual([task.status, task.recovering, task.recoveryPaused], ['unknown', false, true])
  assert.match(task.message ?? '', /^暂未确认原任务结果.*忙$/)
  assert.deepEqual(recovery.tick(), [])
})

test('what is still open after it was asked for is not asked for again at once', async t => {
  const { store, recovery, resumed } = await open(t)
  const task = await store('speech', { remoteId: 'a', message: '已完成 1/2 条' })
  await Promise.all(recovery.tick())
  assert.deepEqual([recovery.tick(), resumed.length, task.message], [[], 1, '已完成 1/2 条'])
})

test('work that its service no longer knows has failed; the end of a session says nothing of it', async t => {
  let status = 401
  const { store, recovery } = await open(t, async () => Promise.reject(Object.assign(new Error(), { status })))
  const task = await store('speech', { remoteId: 'a' })
  await Promise.all(recovery.tick())
  assert.equal(task.status, 'unknown')
  status = 404
  await Promise.all(recovery.tick())
  assert.deepEqual([task.status, task.message], ['failed', '原任务暂不可查询（HTTP 404），请查看任务详情'])
})

test('an open charge is settled without a model call, and again later when that fails', async t => {
  const { engine, store, recovery, fault, insight } = await open(t)
  const task = await store('speech', { status: 'succeeded', billing: { pending: true } })
  const told: unknown[] = []
  Object.assign(engine, { emit: ({ billing }: Task) => told.push(billing) })
  await fault({ endpoint: '/api/vocaret/operations/complete', how: 'drop' })
  await Promise.all(recovery.tick())
  assert.equal(task.billing?.pending, true)
  assert.deepEqual(recovery.tick(), [])
  recovery.retries.clear()
  await Promise.all(recovery.tick())
  assert.deepEqual([task.billing?.settled, task.billing?.charge], [true, 0])
  assert.equal(told.at(-1), task.billing)
  assert.equal((await insight()).calls.filter(({ endpoint }) => endpoint === TRANSPORT).length, 0)
})

test('a lost download without an id is looked for on this machine, once', async t => {
  const { store, recovery, resumed } = await open(t)
  await store('speech', { status: 'download-lost' })
  assert.equal((await Promise.all(recovery.tick())).length, 1)
  assert.deepEqual([recovery.tick(), resumed], [[], []])
})

test('a removed creation goes for good when its last open task has ended', async t => {
  const { store, engine, fault, setBalance } = await open(t)
  const removed: string[] = []
  const recovery = new TaskRecovery(engine, { remove: async creation => removed.push(creation) })
  const detached = { detached: true, recoveryPaused: true }
  const asked = await store('speech', { ...detached, remoteId: 'a' }, { creationId: 'c' })
  const shared = await store('speech', { ...detached, detachedShared: true, remoteId: 'b' }, { creationId: 's' })
  await setBalance(1)
  const say = (status: string) => fault({ endpoint: TRANSPORT, how: { status: 200, body: { status } } })

  await say('running')
  await Promise.all(recovery.tick())
  assert.deepEqual([asked.detachedOutcome, recovery.tick()], [undefined, []])
  recovery.retries.clear()
  await say('succeeded')
  await Promise.all(recovery.tick())
  assert.deepEqual([asked.detachedOutcome, shared.detachedOutcome], ['succeeded', undefined])
  await Promise.all(recovery.tick())
  assert.deepEqual(removed, ['c'])
})

test('how a detached task ended, as far as anybody can tell', async t => {
  const { store, engine, fault } = await open(t)
  const recovery = new TaskRecovery(engine)
  const talkSegments = [{ submitted: true, status: 'succeeded', requestId: 'x' }, { submitted: false }]
  const cases: [Partial<Task>, object, string | undefined][] = [
    [{ billingOwner: undefined, remoteId: 'a' }, {}, 'archived'],
    [{ remoteId: 'not an id' }, {}, 'archived'],
    [{}, { executionMode: 'local' }, 'archived'],
    [{ localBilling: { phase: 'completing' } as LocalBilling }, { executionMode: 'local' }, undefined],
    [{ talkSegments: talkSegments as never }, { quality: 'high' }, 'archived'],
  ]
  Object.assign(engine.kinds, { talk: taskKinds.talk })
  for (const [fields, payload, outcome] of cases) {
    const task = await store('talk', { detached: true, ...fields }, payload)
    await Promise.all(recovery.tick())
    assert.equal(task.detachedOutcome, outcome, JSON.stringify(fields))
    engine.state.tasks = []
  }
  const forgotten = await store('talk', { detached: true, remoteId: 'a' })
  await fault({ endpoint: TRANSPORT, how: { status: 410 } })
  await Promise.all(recovery.tick())
  assert.equal(forgotten.detachedOutcome, 'unavailable')
})

test('work waits for the charge of what it builds on, and for whoever drives it', async t => {
  const { engine, store } = await open(t)
  const localBilling = { phase: 'running' as const, request: { request_key: '', device_id: 'd' }, response: {} }
  const speech = await store('speech', { status: 'succeeded' }, { executionMode: 'local', creationId: 'c' })
  Object.assign(speech, { localBilling: { ...localBilling, request: { request_key: speech.id, device_id: 'd' } } })
  Object.assign(engine.kinds, { speech: { complete: () => true } })
  assert.equal(canRecoverLocalBilling(engine, speech), true)
  speech.localBilling!.phase = 'completing'
  assert.equal(canRecoverLocalBilling(engine, speech), false) // without the stored message there is nothing to repeat
  Object.assign(speech.localBilling!, { completion: { status: 'FAILED', request_key: speech.id, device_id: 'd' } })
  assert.equal(canRecoverLocalBilling(engine, speech), true)

  Object.assign(engine.kinds, taskKinds)
  const depends = async (payload: object, fields: Partial<Task> = {}) =>
    dependsOn(engine, await store('talk', fields, payload), speech)
  assert.deepEqual(
    [
      await depends({ speechId: speech.id }),
      await depends({ creationId: 'c' }),
      await depends({ creationId: 'd' }),
      await depends({ creationId: 'c' }, { billingOwner: 'x' }),
    ],
    [true, true, false, false],
  )

  const batch = await store('autopilot-batch', { status: 'running' }, { batchId: 'b' })
  const item = await store('autopilot', {}, { batchId: 'b', creationId: 'c' })
  assert.deepEqual(
    [dependsOn(engine, batch, speech), isDriven(engine, item), isDriven(engine, batch)],
    [true, true, false],
  )
  batch.status = 'failed'
  assert.equal(isDriven(engine, item), false)
  const part = await store('talk')
  const whole = await store('talk', { talkSegments: [{ taskId: part.id }] as never })
  assert.deepEqual([isDriven(engine, part), isDriven(engine, whole)], [true, false])
  assert.deepEqual([canRecover(engine, whole), canRecover(engine, part)], [true, false])
})
