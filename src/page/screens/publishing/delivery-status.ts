import type { DeliveryStatus, DeliveryView } from '../../../shared/publishing/delivery.ts'
import { isPagePrepared, usesApi } from '../../../shared/publishing/prepared-page.ts'
import { shortTime } from '../../kit/format.ts'

// What a delivery is called in the screens, and whether the user can let it go out from there.

export const publishNames: Record<DeliveryStatus, string> = {
  queued: '等待发布',
  preparing: '准备中',
  uploading: '上传中',
  login_required: '等待登录',
  verification_required: '等待验证',
  review: '待检查',
  submitting: '提交中',
  published: '已发布',
  unknown: '待核对',
  interrupted: '已中断',
  unsupported: '暂未开放',
  canceled: '已取消',
}

const NEEDS_MENDING: DeliveryView['reviewReason'][] = ['topic', 'error', 'platform_settings']

/** Can the user let it go out as it stands? Then nothing of what was prepared may have changed since. */
export function publishCanConfirm(delivery: DeliveryView): boolean {
  const { status, reviewReason, message } = delivery
  return (
    status === 'review' &&
    isPagePrepared(delivery) &&
    !NEEDS_MENDING.includes(reviewReason) &&
    !message.includes('选择匹配话题')
  )
}

const COVER_WAITS = /^(?:[请需待].{0,12}封面|封面(?:上传|处理|校验|未))/
const CODE_WAITS = /完成短信|短信验证码|短信或安全验证/

export function publishStatusLabel(delivery: DeliveryView, now = Date.now()): string {
  const { status, message, draft, publicationConfirmation, verificationKind } = delivery
  if (status === 'submitting' && publicationConfirmation?.phase === 'confirming') return '确认中'
  const scheduled = Date.parse(draft?.settings?.scheduleAt)
  if (status === 'published' && scheduled > now) return `已定时 ${shortTime(scheduled)}`
  if (status === 'verification_required') return verificationKind === 'sms' ? '待验证码' : '待验证'
  if (status === 'submitting' && CODE_WAITS.test(message)) return '待验证码'
  if (status === 'review') return COVER_WAITS.test(message) ? '待处理封面' : reviewLabel(delivery)
  return publishNames[status] ?? '待处理'
}

/** Does it stop before it goes out, so that the user can look at what was prepared? */
export const isPrepared = (delivery: DeliveryView): boolean => {
  const { reviewBeforePublish, checkOnly, reviewTransport, reviewReason } = delivery
  return (
    reviewBeforePublish || !!checkOnly || reviewTransport === 'native' || reviewReason === 'user' || usesApi(delivery)
  )
}

function reviewLabel(delivery: DeliveryView): string {
  const { reviewBeforePublish, checkOnly, reviewReason } = delivery
  const stopped = ['topic', 'error', 'platform', 'platform_settings'].includes(reviewReason ?? '')
  if (isPrepared(delivery) && !stopped && !publishCanConfirm(delivery)) return '待准备'
  return reviewReason === 'user' || (!reviewReason && (reviewBeforePublish || checkOnly)) ? '待检查' : '需处理'
}
