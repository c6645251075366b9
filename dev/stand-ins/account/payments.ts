import { randomUUID } from 'node:crypto'
import { renderSVG } from 'uqr'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { Order, Store } from './store.ts'

// Recharging without money. An order is made once under its key, ends by its own clock, and is credited once.

const PACKS = [
  { id: 'small', amount_cents: 990, credits: 1000, base_credits: 1000, bonus_credits: 0 },
  { id: 'medium', amount_cents: 4900, credits: 5500, base_credits: 5000, bonus_credits: 500 },
  { id: 'large', amount_cents: 19900, credits: 24000, base_credits: 20000, bonus_credits: 4000 },
]

export const amountOf = ({ amount_cents }: Order) => `¥${(amount_cents / 100).toFixed(2)}`

/** An order that nobody has paid in time can't be paid any more. */
function current<T extends Order | undefined>(order: T): T {
  if (order?.status === 'PENDING' && order.expires_at <= Date.now()) order.status = 'EXPIRED'
  return order
}

export const findOrder = (store: Store, id: unknown) => current(store.state.orders.find(order => order.id === id))

/** However often it is told of a payment, it credits one. */
export function pay(store: Store, order: Order): void {
  if (current(order).status !== 'PENDING') return
  order.status = 'PAID'
  const user = store.state.users.find(({ id }) => id === order.user)!
  store.book(user, order.credits, 'TEST_RECHARGE', order.id)
}

function orderOf({ store, user, params }: Call): Order {
  const order = findOrder(store, params.id)
  if (order?.user !== user.id) throw new Refusal(404, 'NOT_FOUND', '订单不存在')
  return order
}

/** The payment page's address is signed anew for every answer, like that of a real provider. */
function pageAddress(origin: string, { id, amount_cents }: Order): string {
  const content = JSON.stringify({ out_trade_no: id, total_amount: (amount_cents / 100).toFixed(2) })
  const query = { method: 'alipay.trade.page.pay', app_id: 'demonstration', biz_content: content, sign: randomUUID() }
  return `${origin}/gateway.do?${new URLSearchParams(query)}`
}

const codeOf = (content: string) =>
  `data:image/svg+xml;base64,${Buffer.from(renderSVG(content, { ecc: 'H' })).toString('base64')}`

function shown({ paymentGateway }: Store, order: Order) {
  const { user: _, request_key: __, offer_id: ___, ...facts } = order
  return order.channel === 'alipay'
    ? { ...facts, embedded_checkout_url: pageAddress(paymentGateway, order) }
    : { ...facts, qr_image: codeOf(`weixin://pay/${order.id}`), qr_error_correction: 'H' }
}

function create({ store, user, body, params }: Call) {
  const { request_key, offer_id, amount_cents } = body as unknown as Order
  const channel = params.channel!
  if (!text(request_key)) throw new Refusal(400, 'REQUEST_KEY_REQUIRED', '充值请求缺少编号')
  const known = store.state.orders.find(order => order.request_key === request_key && order.user === user.id)
  if (known) {
    const isSame = known.channel === channel && known.offer_id === offer_id && known.amount_cents === amount_cents
    if (!isSame) throw new Refusal(409, 'IDEMPOTENCY_CONFLICT', '该充值请求已用于其他订单，请重新选择档位')
    return shown(store, current(known))
  }
  const pack = PACKS.find(({ id }) => id === offer_id)
  if (pack?.amount_cents !== amount_cents) throw new Refusal(409, 'PRICE_CHANGED', '档位已变化，请重新选择')
  const order: Order = {
    id: randomUUID(),
    user: user.id,
    channel,
    offer_id,
    request_key,
    status: 'PENDING',
    amount_cents,
    credits: pack.credits,
    expires_at: Date.now() + store.orderLife,
  }
  store.state.orders.push(order)
  store.save()
  return shown(store, order)
}

/** Asks the provider. Nobody's phone reaches the codes of this machine: who says to have paid by phone has paid. */
function query(call: Call) {
  const order = orderOf(call)
  if (order.channel === 'wechat') pay(call.store, order)
  return shown(call.store, order)
}

export const paymentRoutes: Route[] = [
  { method: 'GET', path: '/api/payments/:channel/config', answer: () => ({ enabled: true, packs: PACKS }) },
  { method: 'POST', path: '/api/payments/:channel/orders', answer: create },
  { method: 'GET', path: '/api/payments/:channel/orders/:id', answer: call => shown(call.store, orderOf(call)) },
  { method: 'POST', path: '/api/payments/:channel/orders/:id/query', answer: query },
]
