/*
 * Checks the verdicts drawn from a delivery's records: whether a post may have left, and whether a
 * cancelled one may still cost credits. The first test runs a table of cancelled deliveries
 * through both questions; the second archives a failed attempt with ended and asks them again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { ended, hasSentPublication, mayCostCredits } from './evidence.ts'

const attempt = { attemptId: 'a', startedAt: 1 } as unknown as NonNullable<Delivery['publishAttempt']>

test('whether it may be posted again, and whether a cancelled one may cost credits, are two questions', () => {
  const canceled = { status: 'canceled' } as const
  // Here again is the opposite of hasSentPublication, and free that of mayCostCredits. An earlier
  // status or a publishAttempt counts only for the credits, hence again true with free false; a
  // service submission or a click counts for both, unless the click carries guardRejected.
  const cases: [Partial<Delivery>, { again: boolean; free: boolean }][] = [
    [canceled, { again: true, free: true }],
    [
      { ...canceled, cancelPreviousStatus: 'unknown' },
      { again: true, free: false },
    ],
    [
      { ...canceled, publishAttempt: attempt },
      { again: true, free: false },
    ],
    [
      { ...canceled, kuaishouApiSubmission: attempt, platform: 'kuaishou' },
      { again: false, free: false },
    ],
    [
      { ...canceled, channelsSubmission: { token: 't' }, platform: 'channels' },
      { again: false, free: false },
    ],
    [
      { ...canceled, channelsSubmission: { guardRejected: true }, platform: 'channels' },
      { again: true, free: true },
    ],
  ]
  for (const [values, { again, free }] of cases) {
    const delivery = aDelivery(values)
    assert.equal(!hasSentPublication(delivery), again, JSON.stringify(values))
    assert.equal(!mayCostCredits(delivery, false), free, JSON.stringify(values))
  }
})

test('an attempt that came to nothing leaves the way free, and stays in the history with all its records', () => {
  for (const platform of ['douyin', 'bilibili'] as const) {
    const key = platform === 'douyin' ? 'douyinApiSubmission' : 'bilibiliSubmission'
    const sent = aDelivery({ platform, status: 'review', [key]: { ...attempt }, publishAttempt: attempt })
    // What ended returns holds only the changed fields, so it is laid over the sent delivery; its
    // explicit null and undefined values are what clear the old records.
    const delivery = { ...sent, ...ended(sent, 'guard-rejected-before-send') }
    assert.equal(hasSentPublication(delivery), false)
    assert.equal(mayCostCredits({ ...delivery, status: 'canceled' }, false), false)
    const entry = { attemptId: 'a', startedAt: 1, outcome: 'guard-rejected-before-send', guardRejected: true }
    const [kept] = delivery[`${key}History`] as object[]
    // The archived entry has a result key even when there was no result, then as null. Both sides
    // get undefined here, because the strict comparison tells a missing key from an undefined one.
    assert.deepEqual({ ...kept, result: undefined }, { ...entry, result: undefined })
    assert.deepEqual(delivery.publishAttemptHistory, [entry])
  }
})
