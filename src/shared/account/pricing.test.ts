import assert from 'node:assert/strict'
import test from 'node:test'
import { estimate, type PriceRule, quote, speechCharacters } from './pricing.ts'

test('a price is rounded up once, to a whole multiple of the step', () => {
  const perMinute: PriceRule = { credits: 10, quantity: 60, rounding_step: 5 }
  const talk: PriceRule = { capability: 'TALK_1080', credits: 3, quantity: 1 }
  const cases: [PriceRule, number | null | undefined, number][] = [
    [perMinute, 30, 5],
    [perMinute, 31, 10],
    [perMinute, 61, 15],
    [{ capability: 'SPEECH', credits: 1, quantity: 10 }, 23, 5],
    [talk, 12.4, 38],
    [talk, 12, 36],
    [{ ...talk, rounding_step: null }, 12.4, 38],
    [{ credits: 12, quantity: 1 }, 0.1, 5],
    [{ credits: '2', quantity: '1' }, undefined, 5],
    [{ credits: 7, quantity: 1, rounding_step: 1 }, 0.0000004, 0],
    [{ credits: 7, quantity: 1, rounding_step: 1 }, 0.0000005, 1],
    [{ credits: 7, quantity: 1 }, null, 0],
    [{ credits: 0, quantity: 1 }, 100, 0],
    [{ credits: 2 ** 53 - 1, quantity: 2 ** 53 - 1, rounding_step: 1 }, 8, 8],
  ]
  for (const [rule, units, credits] of cases) assert.equal(quote(rule, units), credits, JSON.stringify([rule, units]))
})

test('a rule that can not price gives no price instead of a wrong one', () => {
  const rule: PriceRule = { credits: 1, quantity: 1 }
  const broken: Partial<PriceRule>[] = [
    { quantity: 0 },
    { credits: -1 },
    { credits: 1.5 },
    { credits: null },
    { credits: '' },
    { rounding_step: 0 },
    { rounding_step: 2.5 },
  ]
  for (const part of broken) assert.equal(quote({ ...rule, ...part }), null, JSON.stringify(part))
  for (const units of [-1, Number.NaN, Number.POSITIVE_INFINITY]) assert.equal(quote(rule, units), null)
  assert.equal(quote(null), null)
})

test('the first configured rule of a capability prices it', () => {
  const rules: PriceRule[] = [
    { capability: 'SCRIPT', credits: 90, quantity: 1, configured: false },
    { capability: 'SCRIPT', credits: 10, quantity: 1 },
    { capability: 'SCRIPT', credits: 50, quantity: 1 },
  ]
  assert.equal(estimate({ rules }, 'SCRIPT'), 10)
  assert.equal(estimate({ rules }, 'MUSIC'), null)
  assert.equal(estimate({ version: 1 }, 'SCRIPT'), null)
  assert.equal(estimate(null, 'SCRIPT'), null)
})

test('a speech is priced by its visible characters', () => {
  const counts: [string, number][] = [
    ['你好， hello', 8],
    [' \n\u3000\ufeff', 0],
    ['😀', 1],
    ['a\u200bb', 3],
    ['', 0],
  ]
  for (const [text, count] of counts) assert.equal(speechCharacters(text), count, JSON.stringify(text))
})
