import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import type { DeliveryStatus } from '../../../shared/publishing/delivery.ts'
import { assertIdle } from './deliveries.ts'

test('an account can be logged in as soon as a publication waits for that, whatever waits behind it', () => {
  const cases: [statuses: DeliveryStatus[], toLogIn: boolean, isFree: boolean][] = [
    [['login_required', 'queued', 'review', 'published'], true, true],
    [['login_required', 'uploading'], true, false],
    [['queued'], true, false],
    [['login_required'], false, false],
  ]
  for (const [statuses, toLogIn, isFree] of cases) {
    const check = () =>
      assertIdle(
        statuses.map(status => aDelivery({ status })),
        { toLogIn },
      )
    if (isFree) check()
    else assert.throws(check, { message: '此账号有待处理的发布，请先继续或取消发布记录' })
  }
})
