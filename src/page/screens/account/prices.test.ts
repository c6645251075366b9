/*
 * Checks how prices are grouped and worded, both for the price list and for the record of a single
 * call.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PriceRule } from '../../../shared/account/pricing.ts'
import { priceGroups, priceText } from './prices.ts'

test('prices stand by what they are for; what is free has none', () => {
  const rule = (capability: PriceRule['capability'], credits: number, quantity: number, unit: PriceRule['unit']) => ({
    capability,
    name: capability,
    credits,
    quantity,
    unit,
  })
  // `MUSIC` costs 0 and `SCRIPT` is included, so neither gets a row. `STORYBOARD` has a price but
  // no row either: rows need a group from `paidWork`.
  const rules = [
    rule('ASR', 1, 60, 'SECOND'),
    rule('SPEECH', 3, 100, 'CHARACTER'),
    rule('STORYBOARD', 4, 1, 'CALL'),
    rule('MUSIC', 0, 1, 'CALL'),
    { ...rule('SCRIPT', 5, 1, 'CALL'), included: true },
  ]
  const avatarVideoPrices = [
    { resolution: '768P', credits: 6 },
    { resolution: '2K', credits: 0 },
  ]
  // An avatar price has no quantity of its own; it is told per second, and the free 2K one is left
  // out.
  assert.deepEqual(priceGroups({ creationPricing: { rules }, avatarVideoPrices }), [
    { title: '文案与声音', rows: [{ name: 'SPEECH', price: '3 积分／100字' }] },
    { title: '形象与口播', rows: [{ name: '768P 形象视频', price: '6 积分／秒' }] },
    { title: '素材与风格', rows: [{ name: 'ASR', price: '1 积分／60秒' }] },
  ])
})

test('the evidence of a call names a price only when its record has one', () => {
  assert.equal(priceText({ credits: 2, quantity: 1, unit: 'SECOND' }), '2 积分／秒')
  assert.equal(priceText({ credits: 3, quantity: 100, unit: 'CHAR' }), '3 积分／100字')
  // Each part spoils one field of a record that is otherwise valid: unknown unit, broken credits,
  // quantity below 1, not configured.
  const broken = [{ unit: 'IMAGE' }, { credits: 1.5 }, { quantity: 0 }, { configured: false }]
  for (const part of broken) assert.equal(priceText({ credits: 2, quantity: 1, unit: 'CALL', ...part }), '')
})
