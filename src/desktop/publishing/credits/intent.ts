import type { Delivery } from '../../../shared/publishing/delivery.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import { mayCostCredits } from '../../platforms/engine/evidence.ts'
import { type Intent, isTold, type LedgerItem } from './ledger.ts'

/** What becomes of a delivery's credits as it stands; nothing as long as that is open. */
export function intentOf(delivery: Delivery, item: LedgerItem): Intent | undefined {
  const { status, billingMilestone: milestone, verification, verifiedAt, message } = delivery
  if (status === 'published' || milestone === 'published')
    return { action: 'settle', reason: 'published', evidence: message?.slice(0, 500) || '平台确认发布成功' }
  const wentOn = !!item.resumedAfterVerificationAt && item.resumedAfterVerificationAt === verifiedAt
  const isGivenUp = status === 'canceled' && !mayCostCredits(delivery, wentOn)
  if (milestone === 'prepared_for_review' && isGivenUp && missedItsTime(delivery))
    return { action: 'release', reason: 'not_submitted', isRefund: true }
  if (milestone === 'prepared_for_review')
    return {
      action: 'settle',
      reason: 'prepared_for_review',
      evidence: '视频、封面和文案完成平台页面准备，等待用户确认发布',
    }
  if (status === 'interrupted' && verification === 'user' && !wentOn)
    return { action: 'release', reason: 'confirmed_not_published' }
  return isGivenUp ? { action: 'release', reason: 'not_submitted' } : undefined
}

/** When it was cancelled, no platform would have taken it any more: its preparation bought nothing. */
const missedItsTime = ({ platform, draft, canceledAt }: Delivery): boolean =>
  schedule.issues(platform, draft.settings.scheduleAt, canceledAt).length > 0

/** The intent to keep: what was final stays so, and a fee that is due is given back only by a refund. */
export function nextIntent(item: LedgerItem, intent: Intent | undefined): Intent | null {
  if (isTold(item, intent)) return null
  const isDue = item.desired?.action === 'settle' && intent?.action === 'release' && !intent.isRefund
  return !intent || isDue ? item.desired : intent
}
