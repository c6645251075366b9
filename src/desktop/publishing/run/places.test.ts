import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import type { Delivery, DeliveryStatus } from '../../../shared/publishing/delivery.ts'
import { isStopped, mayLook, mayRun } from './places.ts'

/** Who may run, and who may look, of an account's deliveries: "*" marks one that has begun, "+" one with a window. */
function who(...rows: string[]) {
  const extra: Record<string, Partial<Delivery>> = {
    'canceled?': { status: 'canceled', cancellationResult: 'unconfirmed' },
    'unknown!': { status: 'unknown', verificationInterrupted: true },
  }
  const deliveries = rows.map((row, at) => {
    const name = row.replace(/[*+]/, '')
    return aDelivery({ id: `${at}`, ...(extra[name] ?? { status: name as DeliveryStatus }) })
  })
  const marked = (mark: string) => (delivery: Delivery) => rows[Number(delivery.id)]!.includes(mark)
  const work = { deliveries, hasWindow: marked('+'), hasBegun: marked('*'), paused: false }
  const list = (rule: typeof mayRun) => deliveries.filter(one => rule(work, one)).map(({ id }) => Number(id))
  return { run: list(mayRun), look: list(mayLook), stopped: isStopped(work) }
}

test('an account has two places, and who waits for the user keeps one', () => {
  const cases: [string[], number[]][] = [
    [
      ['queued', 'queued', 'queued'],
      [0, 1],
    ],
    [
      ['queued', 'review', 'queued'],
      [0, 1],
    ],
    [
      ['queued', 'queued*', 'queued'],
      [0, 1],
    ],
    [
      ['interrupted', 'unknown', 'queued'],
      [0, 1],
    ],
    [
      ['review', 'canceled?', 'queued'],
      [0, 1],
    ],
    [
      ['published', 'canceled', 'queued', 'queued', 'queued'],
      [2, 3],
    ],
    [['published+', 'queued', 'queued'], [1]],
  ]
  for (const [rows, run] of cases) assert.deepEqual(who(...rows).run, run, rows.join())
})

test('a login or a check that is open stops the whole account; those with a place may still look', () => {
  for (const status of ['login_required', 'verification_required', 'unknown!'])
    assert.deepEqual(who(status, 'preparing', 'queued'), { run: [], look: [0, 1], stopped: true }, status)
  assert.equal(who('unknown', 'review').stopped, false)
})
