import { randomUUID } from 'node:crypto'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { Order } from './store.ts'

// Recharging without money: an order is paid as soon as the user says that it is.

const PACKS = [
  { id: 'small', amount_cents: 990, credits: 1000, base_credits: 1000, bonus_credits: 0 },
  { id: 'medium', amount_cents: 4900, credits: 5500, base_credits: 5000, bonus_credits: 500 },
  { id: 'large', amount_cents: 19900, credits: 24000, base_credits: 20000, bonus_credits: 4000 },
]

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 200 200"><rect width="200" height="200" fill="#fff"/>
<text x="100" y="90" font-size="20" text-anchor="middle">演示付款</text>
<text x="100" y="120" font-size="13" text-anchor="middle">点击“我已付款”即到账</text></svg>`

function orderOf({ store, user, params }: Call): Order {
  const order = store.state.orders.find(({ id, user: owner }) => id === params.id && owner === user.id)
  if (!order) throw new Refusal(404, 'NOT_FOUND', '订单不存在')
  return order
}

const shown = ({ user: _, request_key: __, ...order }: Order) => ({
  ...order,
  qr_image: `data:image/svg+xml;base64,${Buffer.from(PICTURE).toString('base64')}`,
})

function create({ store, user, body }: Call) {
  const request_key = text(body.request_key)
  const known = store.state.orders.find(order => order.request_key === request_key && order.user === user.id)
  if (known) return shown(known)
  const pack = PACKS.find(({ id }) => id === body.offer_id)
  if (pack?.amount_cents !== body.amount_cents) throw new Refusal(409, 'PRICE_CHANGED', '档位已变化，请重新选择')
  const { amount_cents, credits } = pack!
  const expires_at = Date.now() + 15 * 60_000
  const order: Order = {
    id: randomUUID(),
    user: user.id,
    request_key,
    status: 'PENDING',
    amount_cents,
    credits,
    expires_at,
  }
  store.state.orders.push(order)
  store.save()
  return shown(order)
}

function confirm(call: Call) {
  const order = orderOf(call)
  if (order.status === 'PENDING') {
    order.status = 'PAID'
    call.store.book(call.user, order.credits, 'TEST_RECHARGE', order.id)
  }
  return shown(order)
}

export const paymentRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/payments/:channel/config',
    answer: ({ params }) => ({ enabled: params.channel === 'wechat', packs: PACKS }),
  },
  { method: 'POST', path: '/api/payments/:channel/orders', answer: create },
  { method: 'GET', path: '/api/payments/:channel/orders/:id', answer: call => shown(orderOf(call)) },
  { method: 'POST', path: '/api/payments/:channel/orders/:id/query', answer: confirm },
]
