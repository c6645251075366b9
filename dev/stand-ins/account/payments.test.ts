/*
 * Checks recharging and the paged history against a running account server. The first test loses
 * answers on purpose after the server has done the work, then repeats the call; the second adds an
 * entry between two pages.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PaymentOrder } from '../../../src/shared/contract.ts'
import { openWorkshop } from './workshop.ts'

const order: PaymentOrder = { channel: 'wechat', offer_id: 'small', amount_cents: 990, request_key: 'first' }

test('an order is made, paid and credited once, whatever answers are lost', async t => {
  const { account, fault, insight, control } = await openWorkshop(t)
  // With done the order is stored before the connection is cut, so the repeated call must find it
  // by its request_key.
  await fault({ endpoint: '/api/payments/wechat/orders', how: 'drop', done: true })
  await assert.rejects(account.paymentCreate(order))
  const { id } = await account.paymentCreate(order)
  await assert.rejects(account.paymentCreate({ ...order, offer_id: 'medium', amount_cents: 4900 }), {
    code: 'IDEMPOTENCY_CONFLICT',
  })

  await fault({ endpoint: `/api/payments/wechat/orders/${id}/query`, how: 'drop', done: true })
  const pay = () => account.paymentStatus({ channel: 'wechat', id, query: true })
  await assert.rejects(pay)
  assert.equal((await pay()).status, 'PAID')
  const { orders, ledger } = await insight()
  assert.deepEqual([orders.length, ledger.filter(({ reference }) => reference === id).length], [1, 1])
  // 5000 welcome credits and 1000 of the small pack make 6000.
  assert.equal((await account.refresh()).balance, 6000)

  // With no life, expires_at equals the time of making, and the comparison with <= expires the
  // order at its next lookup.
  await control('order-life', { milliseconds: 0 })
  const late = await account.paymentCreate({ ...order, request_key: 'second' })
  const asked = await account.paymentStatus({ channel: 'wechat', id: late.id, query: true })
  assert.deepEqual([asked.status, (await account.refresh()).balance], ['EXPIRED', 6000])
})

test('the history is paged by a cursor that newer entries do not move', async t => {
  const { account, setBalance } = await openWorkshop(t)
  for (const balance of [1, 2, 3]) await setBalance(balance)
  const page = (cursor = '') =>
    account.request<{ items: { balance: number }[]; next_cursor: string; has_more: boolean }>(
      `/api/vocaret/history?limit=2&cursor=${cursor}`,
    )
  const first = await page()
  await setBalance(4)
  const second = await page(first.next_cursor)
  // The entry of 4 is on neither page. Paging by offset would have begun the second page at 2
  // again.
  assert.deepEqual(
    [...first.items, ...second.items].map(({ balance }) => balance),
    [3, 2, 1, 5000],
  )
  assert.equal(second.has_more, false)
})
