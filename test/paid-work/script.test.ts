import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once as event } from 'node:events'
import test from 'node:test'
import type { Fault } from '../../dev/stand-ins/account/control.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { openWorkshop, type Workshop } from '../../dev/stand-ins/account/workshop.ts'
import { write, writeKind } from '../../src/desktop/narration/write.ts'
import type { Engine } from '../../src/desktop/tasks/engine.ts'
import { resume } from '../../src/desktop/tasks/execution.ts'
import { TaskRecovery } from '../../src/desktop/tasks/task-recovery.ts'
import { program } from '../program.ts'
import { until } from '../until.ts'

// A script is written for credits, and something goes wrong at every step of the way. Whatever it is, the user finds
// the script or an honest open question, and has paid once or not at all.

const REQUEST = { direction: '周末早晨去公园散步', projectId: 'p', templateId: 'daily' }
const PRICE = 5

interface Step {
  name: string
  fault: Omit<Fault, 'how'>
  /** What stands on the task afterwards. */
  status: 'succeeded' | 'unknown'
  paid: number
}

const [admission, call, settlement] = ['operations', 'transport', 'operations/complete'].map(
  name => `/api/vocaret/${name}`,
) as [string, string, string]
const steps: Step[] = [
  { name: 'before the admission', fault: { endpoint: admission }, status: 'unknown', paid: 0 },
  { name: 'after the admission', fault: { endpoint: admission, done: true }, status: 'unknown', paid: 0 },
  { name: 'before the model has the call', fault: { endpoint: call }, status: 'unknown', paid: 0 },
  { name: 'after the model has answered', fault: { endpoint: call, done: true }, status: 'unknown', paid: PRICE },
  { name: 'before the settlement', fault: { endpoint: settlement }, status: 'succeeded', paid: PRICE },
  { name: 'after the settlement', fault: { endpoint: settlement, done: true }, status: 'succeeded', paid: PRICE },
]

async function spent({ insight }: Workshop): Promise<number> {
  const { ledger } = await insight()
  return ledger.filter(({ kind }) => kind.startsWith('TASK_')).reduce((sum, { delta }) => sum - delta, 0)
}

const modelCalls = async ({ insight }: Workshop) =>
  Object.values((await insight()).operations).flatMap(({ requests }) => requests).length

/** Lets background recovery do what it can. */
async function recover(engine: Engine): Promise<void> {
  const recovery = new TaskRecovery(engine)
  for (let work = recovery.tick(); work.length; work = recovery.tick()) await Promise.all(work)
}

test('the process is killed at each step', { concurrency: 3 }, async t => {
  const roads = steps.map(({ name, fault, status, paid }) =>
    t.test(name, async t => {
      const workshop = await openWorkshop(t, { write: writeKind })
      await workshop.fault({ ...fault, how: 'hold' })
      await killWhenHeld(workshop)

      const engine = workshop.reopen()
      const [task] = engine.state.tasks
      assert.equal(task?.status, status)
      await recover(engine)
      assert.deepEqual([await spent(workshop), task?.billing?.pending], [paid, undefined])
      await continueWriting(engine, fault.endpoint)
      assert.deepEqual([await spent(workshop), await modelCalls(workshop)], [PRICE, 1])
    }),
  )
  await Promise.all(roads)
})

/** Only a call whose answer was lost needs the user's word to be sent again, and then it isn't charged again. */
async function continueWriting(engine: Engine, interrupted: string): Promise<void> {
  const [task] = engine.state.tasks
  if (interrupted === call) {
    await assert.rejects(write(engine, REQUEST), { message: /^上次文案调用结果未知/ })
    await resume(engine, task!.id, { retryUnsubmitted: true })
  }
  assert.equal((await write(engine, REQUEST)).taskId, task?.id)
}

async function killWhenHeld({ folder, origin, insight }: Workshop): Promise<void> {
  const args = [...program('test/paid-work/back-end.ts'), folder, origin, JSON.stringify(REQUEST)]
  const child = spawn(process.execPath, args, { stdio: 'inherit' })
  const ended = event(child, 'exit')
  await until('a call without its answer', async () => {
    assert.equal(child.exitCode, null, 'the back end ended by itself')
    return (await insight()).calls.some(({ held }) => held)
  })
  child.kill('SIGKILL')
  await ended
}

test('the answer is lost at each step', async t => {
  for (const { name, fault, status, paid } of steps)
    await t.test(name, async t => {
      const workshop = await openWorkshop(t, { write: writeKind })
      const { engine } = workshop
      await workshop.fault({ ...fault, how: 'drop' })
      await assert.rejects(write(engine, REQUEST))
      const [task] = engine.state.tasks
      assert.deepEqual([task?.status, await spent(workshop)], [status, paid])
      await continueWriting(engine, fault.endpoint)
      assert.deepEqual([await spent(workshop), await modelCalls(workshop)], [PRICE, 1])
    })
})

test('another device takes the account over while the model writes', async t => {
  const workshop = await openWorkshop(t, { write: writeKind })
  const { engine, account } = workshop
  await workshop.fault({ endpoint: call, how: { delay: 5000 } })
  const writing = write(engine, REQUEST)
  await until('the call', async () => (await workshop.insight()).calls.some(({ endpoint }) => endpoint === call))
  const other = await fetch(`${workshop.origin}/api/auth/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ username: DEMO_USER.email, password: DEMO_USER.password, confirm_switch: true }),
  })
  assert.equal(other.status, 200)
  await assert.rejects(writing)
  const [task] = engine.state.tasks
  assert.deepEqual([account.token, task?.billing?.pending], ['', true])
  await recover(engine) // nobody is signed in: nothing happens
  assert.equal(task?.billing?.pending, true)

  await account.login(DEMO_USER.email, DEMO_USER.password, true)
  await recover(engine)
  assert.deepEqual([task?.billing?.charge, await spent(workshop), await modelCalls(workshop)], [PRICE, PRICE, 1])
})
