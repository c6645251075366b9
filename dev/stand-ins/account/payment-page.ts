/*
 * Shows an order by its id and takes its payment. Both routes end in showOrder, which looks the
 * order up through payments.ts; that lookup turns an overdue pending order EXPIRED, so the page
 * tells the state of that moment.
 */
import { renderSVG } from 'uqr'
import { amountOf, findOrder, pay } from './payments.ts'
import { type Call, Page, Refusal, type Route } from './service.ts'
import type { Order } from './store.ts'

// The payment provider's own page, on an origin of its own: a code, and a button in place of a phone.

const says = { PENDING: '', PAID: '付款成功', EXPIRED: '订单已过期' }

function showOrder({ store }: Call, id: unknown): Page {
  const order = findOrder(store, id)
  if (!order) throw new Refusal(404, 'NOT_FOUND', '订单不存在')
  return new Page('付款', order.status === 'PENDING' ? toPay(order) : `<p>${says[order.status]}</p>`)
}

const toPay = (order: Order) => `<div style="width:150px">${renderSVG(order.id, { border: 1 })}</div>
<form method="post" action="/pay"><input type="hidden" name="order" value="${order.id}"><button>付款 ${amountOf(order)}</button></form>`

export const paymentPageRoutes: Route[] = [
  {
    method: 'GET',
    path: '/gateway.do',
    open: true,
    answer: call => showOrder(call, JSON.parse(call.query.get('biz_content') ?? '{}').out_trade_no),
  },
  {
    method: 'POST',
    path: '/pay',
    open: true,
    answer(call) {
      const order = findOrder(call.store, call.body.order)
      // pay acts only on a pending order, so a form sent twice credits once. An unknown id falls
      // through to the 404 of showOrder.
      if (order) pay(call.store, order)
      return showOrder(call, call.body.order)
    },
  },
]
