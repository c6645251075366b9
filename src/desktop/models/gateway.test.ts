import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { faults } from '../../../dev/stand-ins/models/faults.ts'
import type { TaskInputs } from '../../shared/tasks/task.ts'
import type { TaskKinds } from '../tasks/kinds.ts'
import { chatRequest } from './language-model.ts'
import { multipart } from './multipart.ts'
import { UnusableAnswer } from './proof.ts'
import { requestKey } from './request-key.ts'

const kinds: TaskKinds = {
  write: { capability: () => 'SCRIPT' },
  align: { capability: () => 'ASR' },
  render: { capability: () => 'MOTION' },
  'avatar-image': { capability: () => 'AVATAR_IMAGE' },
}

const question = (direction = '散步') =>
  chatRequest({
    messages: [{ role: 'user', content: JSON.stringify({ 创作描述: direction, 正文字数: '45到60字' }) }],
    temperature: 1,
    max_tokens: 1000,
  })

async function open(t: test.TestContext) {
  const workshop = await openWorkshop(t, kinds)
  const { engine, insight } = workshop
  const task = await engine.task('write', { direction: '散步', projectId: 'p' })
  const charges = async (id = task.id) => {
    const { ledger } = await insight()
    return ledger.filter(({ reference }) => reference === id).map(({ delta }) => delta)
  }
  const calls = async (endpoint: string) =>
    (await insight()).calls.filter(call => call.endpoint.endsWith(endpoint)).length
  return { ...workshop, gateway: engine.gateway, task, charges, calls }
}

test('a paid run is admitted once, pending on disk before it is sent, and settled once', async t => {
  const { engine, gateway, task, charges, calls, account, reopen } = await open(t)
  const stored: unknown[] = []
  const request = account.request.bind(account)
  account.request = async (endpoint, body, authenticated) => {
    if (endpoint.endsWith('/transport')) stored.push(reopen().state.tasks[0]?.billing)
    return request(endpoint, body, authenticated)
  }
  const texts = await gateway.run(task, () =>
    Promise.all([gateway.call('chat', question()), gateway.call('chat', question('咖啡'))]),
  )
  assert.equal(texts.length, 2)
  assert.deepEqual(stored, [{ pending: true }, { pending: true }])
  assert.equal(await calls('/operations'), 1)
  assert.deepEqual(await charges(), [-5])
  assert.deepEqual([task.billing?.charge, task.billing?.pending, task.billingOwner], [5, undefined, account.user?.id])
  assert.equal(account.balance, 4995)

  const before = await calls('')
  await gateway.run(task, async () => {})
  assert.equal(await calls(''), before, 'a run that sends nothing asks nothing')
  assert.equal(engine.gateway.inScope(), false)
})

test('a video is charged by its length, also when the account server knows its talk only in parts', async t => {
  const { engine, gateway, charges } = await open(t)
  const input = { projectId: 'p', mainId: 'in-parts' } as TaskInputs['render']
  const task = Object.assign(await engine.task('render', input), { sourceSeconds: 30 })
  await gateway.run(task, () => gateway.call('chat', question()))
  assert.deepEqual(await charges(task.id), [-15])
})

test('a page from something on the way is no answer; one from the service itself is of no use', async t => {
  const { gateway, task, account, charges } = await open(t)
  const request = account.request.bind(account)
  let pages = 1
  account.request = async (endpoint, body, authenticated) => {
    const answer = await request(endpoint, body, authenticated)
    return (endpoint.endsWith('/transport') && pages-- > 0 ? Buffer.from('<html>') : answer) as never
  }
  await gateway.run(task, () => gateway.call('chat', question()))
  assert.deepEqual(await charges(), [-5])
  faults.showsPage = true
  await assert.rejects(
    gateway.run(task, () => gateway.call('chat', question('咖啡'))),
    UnusableAnswer,
  )
})

test('no model is called outside a charge', async t => {
  const { gateway, calls, engine } = await open(t)
  const refused = { message: '缺少创作计费上下文，已阻止模型调用' }
  await assert.rejects(gateway.call('chat', question()), refused)
  const picture = await engine.task('avatar-profile', { projectId: 'p', priceVersion: 1, configVersion: 1 })
  await assert.rejects(
    gateway.run(picture, () => gateway.call('chat', question())),
    refused,
  )
  assert.equal(await calls('/transport'), 0)
  assert.equal((await gateway.call('talkHealth')).ready, true)
})

test('a refusal for credits leaves the task unsubmitted; recharged, the same task goes on', async t => {
  const { gateway, task, charges, setBalance, calls } = await open(t)
  const write = () =>
    gateway.run(task, async () => {
      task.submitted = true
      return gateway.call('chat', question())
    })
  await setBalance(4)
  await assert.rejects(write(), { code: 'INSUFFICIENT_BALANCE', balance: 4, required: 5 })
  assert.deepEqual([task.submitted, task.billing, await calls('/complete')], [undefined, undefined, 0])
  await setBalance(100)
  await write()
  assert.deepEqual(await charges(), [-5])
})

test('an id that came back is kept when a later call of the run is refused', async t => {
  const { gateway, task, fault } = await open(t)
  const poor = { status: 402, body: { code: 'INSUFFICIENT_BALANCE' } }
  const run = gateway.run(task, async () => {
    task.submitted = true
    await gateway.call('chat', question())
    task.remoteId = 'job'
    await fault({ endpoint: '/api/vocaret/transport', how: poor })
    await gateway.call('audioJob', 'job')
  })
  await assert.rejects(run, { code: 'INSUFFICIENT_BALANCE' })
  assert.deepEqual([task.submitted, task.remoteId], [true, 'job'])
})

test('new prices are asked for anew once nothing was admitted, and told alike ever after', async t => {
  const { gateway, task, account, calls } = await open(t)
  const write = () => gateway.run(task, () => gateway.call('chat', question()))
  account.prices = { ...account.prices, version: 1 }
  await assert.rejects(write(), { code: 'VOCARET_PRICE_CONFLICT' })
  assert.ok(!('billingContext' in task))
  await write()
  assert.deepEqual([task.billingContext?.priceVersion, task.billingContext?.capability], [3, 'SCRIPT'])
  account.prices = { version: 9, rules: [] }
  await write() // a repeated admission is accepted whatever its prices
  assert.deepEqual([task.billingContext?.priceVersion, await calls('/operations')], [9, 3])
})

test('a failed run is settled all the same and fails with its own error', async t => {
  const { gateway, task, fault, charges } = await open(t)
  const fail = (how: Parameters<typeof fault>[0]['how']) => fault({ endpoint: '/api/vocaret/transport', how })
  await fail({ status: 503, body: { message: '模型忙' } })
  const write = () => gateway.run(task, () => gateway.call('chat', question()))
  await assert.rejects(write(), { message: '模型忙', status: 503 })
  assert.deepEqual([task.billing?.settled, task.billing?.charge, await charges()], [true, 0, []])
  await write()
  assert.deepEqual([task.billing?.charge, await charges()], [5, [-5]])
})

test('a settlement that can not be confirmed stays open and is closed later without a model call', async t => {
  const { gateway, task, fault, charges, calls } = await open(t)
  await fault({ endpoint: '/api/vocaret/operations/complete', how: 'drop', done: true })
  await assert.rejects(
    gateway.run(task, () => gateway.call('chat', question())),
    { message: '生成结果已保留，积分结算待核对。请保留原任务，勿重复生成' },
  )
  assert.equal(task.billing?.pending, true)
  await gateway.run(task, async () => {})
  assert.deepEqual([task.billing?.charge, await charges(), await calls('/transport')], [5, [-5], 1])
})

test('a balance that can not be read does not put a settled charge in doubt', async t => {
  const { gateway, task, fault } = await open(t)
  await fault({ endpoint: '/api/vocaret/account', how: 'drop' })
  await gateway.run(task, () => gateway.call('chat', question()))
  assert.equal(task.billing?.charge, 5)
})

test('nested work of the same kind shares the charge, other work has its own', async t => {
  const { engine, gateway, task, charges, calls } = await open(t)
  const piece = await engine.task('write', { direction: '散步', projectId: 'p', segmentOf: task.id })
  const other = await engine.task('align', { projectId: 'p', speechId: 's', text: '一', alignmentVersion: 2 })
  const keys = await gateway.run(task, async () => {
    await gateway.run(piece, () => gateway.call('chat', question('一')))
    await gateway.run(other, () => gateway.call('chat', question('二')))
    await Promise.all(['m1', 'm2'].map(id => gateway.material(id, () => gateway.call('chat', question('三')))))
    return calls('/operations')
  })
  assert.equal(keys, 2)
  assert.deepEqual(
    [await charges(), await charges(piece.id), piece.billing, other.billing?.charge],
    [[-5], [], undefined, 1],
  )
})

test('a change of account in the middle stops the run without effect', async t => {
  const { gateway, task, account, calls } = await open(t)
  const changed = { message: '账号已变化，请使用原账号继续任务' }
  const run = gateway.run(task, async () => {
    await gateway.call('chat', question())
    account.revision++
    await gateway.call('chat', question('二'))
  })
  await assert.rejects(run, changed)
  assert.deepEqual([await calls('/transport'), await calls('/complete'), task.billing?.pending], [1, 0, true])

  account.user = { id: 'someone else' }
  const foreign = gateway.run(task, async () => {})
  await assert.rejects(foreign, { message: '此任务属于其他账号，请使用原账号继续' })
  await assert.rejects(gateway.cancelUnsubmitted(task), { message: '请使用原账号核对这条任务' })

  const { billing, ...unsent } = task // what another account never sent is anybody's
  await gateway.run(unsent, async () => {})
  assert.equal(unsent.billingOwner, 'someone else')
})

test('only work that never reached a model can be cancelled', async t => {
  const { gateway, task, engine } = await open(t)
  await gateway.run(task, () => gateway.admit())
  await gateway.cancelUnsubmitted(task)
  const sent = await engine.task('write', { direction: '散步', projectId: 'q' })
  await gateway.run(sent, () => gateway.call('chat', question()))
  await assert.rejects(gateway.cancelUnsubmitted(sent), { message: '原任务仍待核对，没有重新提交' })
})

test('the same call has the same key, whatever boundary its form drew', () => {
  const form = (content: string) =>
    multipart({
      fields: { mode: 'video' },
      files: [{ name: 'a', ext: 'wav', mime: 'audio/wav', bytes: Buffer.from(content, 'latin1') }],
    })
  const key = (content: string, materialKey?: string) =>
    requestKey({ method: 'POST', path: '/musetalk/tasks', materialKey, ...form(content) })
  assert.equal(key('\xff sound'), key('\xff sound'))
  assert.notEqual(key('\xff sound'), key('\xfe sound'))
  assert.notEqual(key('sound', 'm1'), key('sound', 'm2'))

  const { body, type } = form('\xff')
  const plain = Buffer.from(body.toString('latin1').replaceAll(type.split('=')[1]!, 'BOUNDARY'), 'utf8')
  const sha = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')
  const length = 4 * Math.ceil(body.length / 3)
  assert.equal(key('\xff'), sha(`POST/musetalk/tasks${length}:${sha(plain)}`))
  assert.equal(requestKey({ method: 'GET', path: '/musetalk/tasks/1' }), sha('GET/musetalk/tasks/1'))
})
