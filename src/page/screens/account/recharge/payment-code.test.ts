import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RechargeOrder } from '../../../../shared/account/account.ts'
import { darkBox, isPicture, paymentOf, paymentPage } from './payment-code.ts'

test("only the provider's own page may ask for a payment", () => {
  const gateway = 'https://payments.example'
  const page = `${gateway}/gateway.do?method=alipay.trade.page.pay&app_id=1&biz_content=%7B%7D`
  const pageOf = (embedded_checkout_url?: string) => paymentPage({ embedded_checkout_url } as RechargeOrder, gateway)
  assert.equal(pageOf(page), page)
  const strangers = [
    page.replace('payments', 'payment'),
    page.replace('https', 'http'),
    page.replace('payments.example', 'payments.example:444'),
    page.replace('payments.example', 'payments.example@other.example'),
    page.replace('gateway.do', 'gateway.do/x'),
    page.replace('page.pay', 'refund'),
    'javascript:alert(1)',
    undefined,
  ]
  for (const address of strangers) assert.equal(pageOf(address), undefined, address)
  assert.equal(paymentOf(`${page}&sign=1`), paymentOf(`${page}&sign=2`), 'the same payment, signed again')
  assert.deepEqual(['data:image/png;base64,AA==', 'data:text/html;base64,AA=='].map(isPicture), [true, false])
})

test('the margin of a code is found by its dark pixels', () => {
  const dark = [7, 13] // of five by four
  const data = new Uint8ClampedArray(5 * 4 * 4).fill(255)
  for (const at of dark) data.fill(40, at * 4, at * 4 + 3)
  assert.deepEqual(darkBox({ data, width: 5 }), { left: 2, top: 1, width: 2, height: 2 })
  assert.equal(darkBox({ data: data.fill(255), width: 5 }), undefined)
})
