import assert from 'node:assert/strict'
import { test } from 'node:test'
import { assertCreditBalance, minimumCharge, type PricedAccount, trustedCreditRejection } from './credit-errors.ts'

const price = (capability: string, credits: number, quantity: number, unit: string, configured = true) => ({
  capability,
  credits,
  quantity,
  unit,
  configured,
})
const pricing = [price('copy', 2, 1, 'CALL'), price('tts', 3, 100, 'CHAR'), price('music', 1, 0, 'SECOND')]
const account: PricedAccount = { billingMode: 'MODEL_PRICING', balance: 10, pricing }

test('what is planned is held against the balance, at the least that it can cost', () => {
  const cases: [PricedAccount, capability: string, units: number | undefined, credits: number][] = [
    [account, 'copy', 500, 2],
    [account, 'tts', 101, 6],
    [account, 'tts', undefined, 3],
    [account, 'music', 30, 1], // a price that can't be reckoned with
    [{ ...account, billingMode: '' }, 'copy', 1, 1],
    [account, 'tts_clone', 100, 0],
    [{ ...account, voiceClonePricing: price('', 4, 50, 'CHAR') }, 'tts_clone', 60, 8],
    [{ ...account, voiceClonePricing: price('', 4, 50, 'CALL') }, 'tts_clone', 60, 0],
  ]
  for (const [whose, capability, units, credits] of cases)
    assert.equal(minimumCharge(whose, capability, units), credits, capability)

  const plan = { units: { tts: 101 } }
  assert.deepEqual(assertCreditBalance(account, ['copy', 'tts', 'copy'], plan), { balance: 10, minimumRequired: 8 })
  const refused = { code: 'INSUFFICIENT_BALANCE', status: 402, balance: 10, required: 16 }
  assert.throws(() => assertCreditBalance(account, ['copy', 'tts'], { ...plan, count: 2 }), refused)
  assert.throws(() => assertCreditBalance({ balance: null }), { code: 'BALANCE_UNAVAILABLE' })
  assert.equal(trustedCreditRejection({ code: 'INSUFFICIENT_BALANCE' }), false)
  assert.equal(trustedCreditRejection({ code: 'INSUFFICIENT_BALANCE', confirmedNotAccepted: true }), true)
})
