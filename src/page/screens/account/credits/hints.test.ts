/*
 * Checks the wording of price hints: first a single price line against different rule lists, then
 * the lines that `creditHint` puts together for whole actions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { creditHint, type Facts, priceLine, type Rules } from './hints.ts'

const rule = (capability: string, credits: number, quantity: number, unit: string, configured = true) => ({
  capability,
  credits,
  quantity,
  unit,
  configured,
})

test('a price is told by what is known of the work, and never guessed', () => {
  const pending = '音乐单价待同步（后台尚未提供有效计费规则，请刷新账号）'
  // 90 seconds at 10 credits per 30 give ceil(90 / 30) * 10 = 30. `SPEECH` is another name for
  // `tts`, so it doesn't price music. In the last case the first matching rule isn't configured,
  // and the valid one behind it is not used instead.
  const cases: [Rules, number | undefined, string][] = [
    [[rule('music', 3, 1, 'CALL')], 90, '音乐每次 3 积分'],
    [[rule('music', 10, 30, 'SECOND')], 90, '音乐本次约 30 积分'],
    [[rule('music', 10, 30, 'SECOND')], undefined, '音乐每 30 秒 10 积分（每次调用向上取整）'],
    [[rule('MUSIC', 10, 30, 'SECOND')], 90, '音乐本次约 30 积分'],
    [[rule('SPEECH', 10, 30, 'SECOND')], 90, pending],
    [[rule('music', 1_000_001, 1, 'CALL')], 90, pending],
    [[rule('music', 10, 30, 'IMAGE')], 90, pending],
    [[rule('music', 10, 30, 'SECOND', false), rule('music', 1, 1, 'CALL')], 90, pending],
  ]
  for (const [rules, amount, line] of cases) assert.equal(priceLine(rules, 'music', amount), line)
})

test('an action says what it involves; one that is free says nothing', () => {
  const free = [rule('copy', 0, 1, 'CALL')]
  const words = (facts: Facts) => creditHint('publish-batch-ai', [rule('copy', 2, 1, 'CALL')], facts)
  assert.deepEqual(creditHint('publish-batch-ai', free, { works: { count: 1, imported: false } }), [])
  // `copy` is free but `select` has no rule, so the action doesn't count as free: two price lines
  // and the closing note make three.
  assert.deepEqual(creditHint('creation-edit-rewrite-confirm', free).length, 3, 'one of two has no price yet')
  // Every object inherits a `constructor`, so this fails if actions are looked up without the
  // own-key check.
  assert.deepEqual(creditHint('constructor', free), [])
  const [copy, vision, ...notes] = words({ works: { count: 2, imported: true } })
  assert.equal(copy, '文案每次 2 积分')
  assert.match(vision!, /^视频理解/)
  assert.ok(notes.includes('当前 2 个作品分别计费'))
  assert.equal(notes.at(-1), '积分按实际调用结算')
})
