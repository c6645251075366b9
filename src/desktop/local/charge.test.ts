import assert from 'node:assert/strict'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { cloudDevice } from '../models/cloud-device.ts'
import type { LocalExecution } from '../models/local-execution.ts'
import type { Engine } from '../tasks/engine.ts'
import { once } from '../tasks/execution.ts'
import type { TaskKinds } from '../tasks/kinds.ts'
import { TaskRecovery } from '../tasks/task-recovery.ts'
import { definitive, localCharging } from './charge.ts'

const SERVICE = '/api/vocaret/local/operations'
const WISH = { direction: '散步', projectId: 'p' }
const kinds: TaskKinds = {
  write: { capability: () => 'SCRIPT', complete: (_, { textResult }) => !!textResult },
  speech: { capability: () => 'SPEECH' },
}

/** An engine whose work is done on this machine by a model that the test plays. */
async function open(t: test.TestContext) {
  const workshop = await openWorkshop(t, kinds)
  let prepared = 0
  const device = (engine: Engine): LocalExecution => ({
    ...cloudDevice,
    routeFor: () => ({ executionMode: 'local', billingMode: 'local_metered', routingVersion: 1 }),
    authorized: run => run(),
    metering: charging(engine),
  })
  const charging = (engine: Engine) =>
    localCharging({
      device: 'this machine',
      capabilityOf: ({ operation }) => kinds[operation as 'write']?.capability?.({} as never),
      prepareInference: async () => void prepared++,
      save: engine.save,
    })
  const use = (engine: Engine) => Object.assign(engine, { localManager: device(engine) })
  const engine = use(workshop.engine)
  const write = async (answer: () => Promise<object>, on = engine) => {
    const task = await on.task('write', WISH)
    const ask = () =>
      (on.localManager.metering as ReturnType<typeof charging>).inference(task, 'question', 'small', answer)
    await once(on, task, async () => {
      await ask()
      await on.notify(task, 'succeeded', { textResult: { text: '好' } as never })
    })
    return task
  }
  const told = async () => {
    const { ledger, calls } = await workshop.insight()
    const count = (end: string) => calls.filter(({ endpoint }) => endpoint === SERVICE + end).length
    const debits = ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ delta }) => delta)
    return { admissions: count(''), completions: count('/complete'), debits }
  }
  return { ...workshop, engine, use, write, told, prepared: () => prepared }
}

const answer = async () => ({ usage: { prompt_tokens: 7, completion_tokens: 3, total_tokens: 10 } })

test('work on this machine is admitted once, told call by call, and paid once', async t => {
  const { write, told, insight, account, prepared } = await open(t)
  const { id, localBilling, billing } = await write(answer)
  assert.deepEqual(await told(), { admissions: 1, completions: 1, debits: [-5] })
  assert.deepEqual([localBilling?.phase, billing?.settled, account.balance, prepared()], ['settled', true, 4995, 1])
  const { operations } = await insight()
  const [row] = operations[`${account.user!.id}/${id}`]!.requests
  assert.deepEqual([row!.model, row!.input_tokens, row!.total_tokens, row!.state], ['small', 7, 10, 'SUCCEEDED'])
})

test('an answer that gets lost is looked up, never ordered again', async t => {
  for (const endpoint of [SERVICE, `${SERVICE}/complete`]) {
    const { write, told, fault } = await open(t)
    await fault({ endpoint, how: 'drop', done: true })
    await write(answer)
    assert.deepEqual(await told(), { admissions: 1, completions: 1, debits: [-5] }, endpoint)
  }
})

test('a completion that nobody confirmed is told again with the same words', async t => {
  const { write, told, fault, engine, use, reopen } = await open(t)
  await fault({ endpoint: `${SERVICE}/complete`, how: 'drop' })
  await assert.rejects(write(answer), { code: 'LOCAL_SETTLEMENT_UNKNOWN' })
  const [task] = engine.state.tasks
  assert.deepEqual([task!.status, task!.localBilling?.phase], ['succeeded', 'completing'])
  const later = use(reopen())
  await Promise.all(new TaskRecovery(later).tick())
  const [settled] = later.state.tasks
  assert.equal(settled!.localBilling?.phase, 'settled')
  assert.deepEqual(settled!.localBilling?.completion, task!.localBilling?.completion)
  assert.deepEqual((await told()).debits, [-5])
})

test('what came to nothing costs nothing, and the next try is a task of its own', async t => {
  const { write, told, engine } = await open(t)
  const refused = definitive('做不到')
  await assert.rejects(
    write(() => Promise.reject(refused)),
    { message: '做不到' },
  )
  assert.deepEqual([engine.state.tasks[0]!.status, engine.state.tasks[0]!.localBilling?.phase], ['failed', 'settled'])
  assert.deepEqual(await told(), { admissions: 1, completions: 1, debits: [] })
  await write(answer)
  assert.equal(engine.state.tasks.length, 2)
  assert.deepEqual(await told(), { admissions: 2, completions: 2, debits: [-5] })
})

test('what the machine was in the way of goes on under its first admission', async t => {
  const { write, told, engine, use, reopen } = await open(t)
  await assert.rejects(write(() => Promise.reject(new Error('显存不足'))))
  assert.deepEqual([engine.state.tasks[0]!.localBilling?.phase, (await told()).completions], ['running', 0])
  await write(answer, use(reopen()))
  assert.deepEqual(await told(), { admissions: 1, completions: 1, debits: [-5] })
})

test('other prices are asked for anew; whoever lacks credits or the device costs nothing', async t => {
  const { write, told, account, setBalance, engine } = await open(t)
  account.prices = { ...account.prices, version: 1 }
  await assert.rejects(write(answer), { code: 'VOCARET_PRICE_CONFLICT' })
  assert.equal(engine.state.tasks[0]!.localBilling, undefined)
  await setBalance(4)
  await assert.rejects(write(answer), { code: 'INSUFFICIENT_BALANCE' })
  await setBalance(5)
  await write(answer)
  assert.deepEqual([(await told()).debits, engine.state.tasks.length, account.balance], [[-5], 1, 0])
})
