import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { mayCostCredits } from '../../platforms/engine/evidence.ts'
import { type Intent, isFinal, type LedgerItem } from './ledger.ts'

/** What becomes of a delivery's credits as it stands; nothing as long as that is open. */
export function intentOf(delivery: Delivery, item: LedgerItem): Intent | undefined {
  const { status, billingMilestone: milestone, verification, verifiedAt, message } = delivery
  if (status === 'published' || milestone === 'published')
    return { action: 'settle', reason: 'published', evidence: message?.slice(0, 500) || '平台确认发布成功' }
  if (milestone === 'prepared_for_review')
    return {
      action: 'settle',
      reason: 'prepared_for_review',
      evidence: '视频、封面和文案完成平台页面准备，等待用户确认发布',
    }
  const wentOn = !!item.resumedAfterVerificationAt && item.resumedAfterVerificationAt === verifiedAt
  if (status === 'interrupted' && verification === 'user' && !wentOn)
    return { action: 'release', reason: 'confirmed_not_published' }
  if (status === 'canceled' && !mayCostCredits(delivery, wentOn)) return { action: 'release', reason: 'not_submitted' }
  return undefined
}

/** The intent to keep: what was final stays so, and a fee that is due is never given back. */
export function nextIntent(item: LedgerItem, intent: Intent | undefined): Intent | null {
  if (isFinal(item)) return null
  return !intent || (item.desired?.action === 'settle' && intent.action === 'release') ? item.desired : intent
}
