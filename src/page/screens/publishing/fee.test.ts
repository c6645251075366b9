import assert from 'node:assert/strict'
import { test } from 'node:test'
import { feeMessage, quoteOf } from './fee.ts'

const price = { configured: true, unitPrice: 5, priceVersion: 1, unit: 'platform_account_video' } as const

test('a price counts only when it is one for a video on an account; nothing is shown as free that is not', () => {
  assert.match(feeMessage(quoteOf(price), 6), /^预计 30 积分（6 条任务 × 5 积分/)
  assert.deepEqual(quoteOf({ ...price, unitPrice: 0 }), { unitPrice: 0, priceVersion: 1 })
  for (const unknown of [
    { configured: false },
    { unit: 'SECOND' },
    { unitPrice: 0.5 },
    { priceVersion: 0 },
    { unitPrice: 1_000_001 },
  ])
    assert.match(feeMessage(quoteOf({ ...price, ...unknown } as never), 6), /尚未确认.*不代表免费/)
})
