import type { Delivery, DeliveryStatus } from '../../../shared/publishing/delivery.ts'
import { isFinished, statusRule } from '../../../shared/publishing/status.ts'

/** What accounts ask of the deliveries that go through them. Publishing stands above, and brings it. */
export interface AccountDeliveries {
  of(accountId: string): Delivery[]
  /** The platform wants the account to wait; the same window tells later whether that is over. */
  pause(accountId: string, windowSession: string): void
}

/** Until publishing looks after somebody, nothing is under way. */
export const noDeliveries: AccountDeliveries = { of: () => [], pause() {} }

/** Nobody works on these while another one of the account waits for the login. */
const RESTING: DeliveryStatus[] = ['login_required', 'queued', 'review']

/**
 * Refuses while a publication needs the account as it is. One that waits for a login is no hindrance to that, nor are
 * those that wait behind it.
 */
export function assertIdle(deliveries: Delivery[], { toLogIn = false } = {}): void {
  const isAwaited = toLogIn && deliveries.some(({ status }) => status === 'login_required')
  const hinders = ({ status }: Delivery) => statusRule(status).busy && !(isAwaited && RESTING.includes(status))
  if (deliveries.some(hinders)) throw new Error('此账号有待处理的发布，请先继续或取消发布记录')
}

export const hasOpen = (deliveries: Delivery[]): boolean => deliveries.some(delivery => !isFinished(delivery))
