import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fake } from '../../../../../test/page/connect.ts'
import { keepOrder, orderFor, paidMeanwhile } from './orders.ts'

const pack = { id: 'small', amount_cents: 1000, credits: 1000 }
const next = () => orderFor('wechat', pack)

test('an order keeps its key for as long as its outcome is open, and not longer', async () => {
  fake.next('paymentCreate', { lost: true })
  await assert.rejects(next)
  const [first, same] = await Promise.all([next(), next()])
  assert.deepEqual([same.id, (await next()).id, Object.keys(fake.orders)], [first.id, first.id, [first.id]])

  keepOrder('wechat', pack, { ...first, status: 'PAID' })
  const second = await next()
  assert.notEqual(second.id, first.id, 'a purchase of its own')

  for (const end of [{ status: 'CLOSED' as const }, { expires_at: Date.now() - 1 }]) {
    const over = await next()
    Object.assign(fake.orders[over.id]!, end)
    assert.notEqual((await next()).id, over.id)
  }

  const open = await next()
  keepOrder('wechat', pack, { ...open, status: 'EXPIRED' })
  fake.next('paymentCreate', { refuse: { code: 'IDEMPOTENCY_CONFLICT', message: '该充值请求已用于其他订单' } })
  await assert.rejects(next)
  await next()
  const keys = fake.calls
    .filter(({ name }) => name === 'paymentCreate')
    .map(({ args }) => args[0] as { request_key: string })
  assert.notEqual(keys.at(-1)!.request_key, keys.at(-2)!.request_key, 'that key would be refused for ever')
})

test('an order that was paid after another pack was chosen is found, once', async () => {
  const small = await next()
  const large = await orderFor('alipay', { id: 'large', amount_cents: 9000, credits: 10_000 })
  assert.equal(await paidMeanwhile(large.id), undefined)
  fake.orders[small.id]!.status = 'PAID'
  assert.equal((await paidMeanwhile(large.id))!.order.id, small.id)
  assert.equal(await paidMeanwhile(large.id), undefined)
})

test('no code takes the place of one that was paid just before it ended', async () => {
  const last = await next()
  keepOrder('wechat', pack, { ...last, expires_at: Date.now() - 1 })
  await next()
  const asked = fake.calls.findLast(({ name }) => name === 'paymentStatus')!
  assert.deepEqual(asked.args, [{ channel: 'wechat', id: last.id, query: true }], 'the provider is asked')
})
