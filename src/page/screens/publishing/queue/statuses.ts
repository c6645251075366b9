import type { LoginStatus } from '../../../../shared/publishing/account.ts'
import type { DeliveryStatus, DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { unresolvedCancellation } from '../../../../shared/publishing/status.ts'
import { isPrepared, publishCanConfirm } from '../delivery-status.ts'

// What the queue shows of each status, and what the user can do about it.

export type Tab = 'pending' | 'active' | 'attention' | 'published' | 'canceled'

export interface Step {
  /** One of the actions on deliveries. */
  action: string
  name: string | ((delivery: DeliveryView) => string)
}

interface Shown {
  tab: Tab
  /** The mark beside the word; what is over needs none of its own. */
  mark?: 'draft' | 'running' | 'waiting' | 'unknown' | 'failed'
  cancel?: Step
  /** What leads on; the last is the most likely one. */
  steps?: Step[]
}

const cancel: Step = {
  action: 'publish-cancel',
  name: ({ verificationInterrupted }) => (verificationInterrupted ? '取消等待' : '取消任务'),
}
const resume: Step = {
  action: 'publish-resume',
  name: delivery => (publishCanConfirm(delivery) ? '确认发布' : isPrepared(delivery) ? '继续准备' : '继续发布'),
}
const look = (name: Step['name']): Step => ({ action: 'publish-verification-window', name })
const settle = (name: string): Step => ({ action: 'publish-verify', name })

const statuses: Record<DeliveryStatus, Shown> = {
  queued: { tab: 'pending', mark: 'draft', cancel },
  preparing: { tab: 'active', mark: 'running', cancel },
  uploading: { tab: 'active', mark: 'running', cancel },
  submitting: { tab: 'active', mark: 'running' },
  login_required: { tab: 'attention', mark: 'waiting', cancel, steps: [look('打开登录页面'), resume] },
  review: { tab: 'attention', mark: 'waiting', cancel, steps: [look('查看发布页面'), resume] },
  verification_required: {
    tab: 'attention',
    mark: 'waiting',
    cancel: { ...cancel, name: '取消等待' },
    steps: [look(({ verificationKind }) => (verificationKind === 'sms' ? '输入验证码' : '完成验证'))],
  },
  unknown: {
    tab: 'attention',
    mark: 'unknown',
    cancel,
    steps: [settle('确认结果'), { action: 'publish-check', name: '核对结果' }],
  },
  interrupted: { tab: 'attention', mark: 'failed', cancel, steps: [resume] },
  unsupported: { tab: 'attention', mark: 'failed', cancel },
  published: { tab: 'published' },
  canceled: { tab: 'canceled' },
}

/** What only the platform's own settings can mend. */
const inSettings: Shown = {
  ...statuses.review,
  steps: [{ action: 'publish-account-settings', name: '打开平台确认设置' }],
}
/** Cancelled when it may have been sent already. */
const open: Shown = { ...statuses.canceled, mark: 'unknown', steps: [settle('确认平台结果')] }

/** A status of another version waits for the user too. */
const strange: Shown = { tab: 'attention', mark: 'draft' }

export function shownOf(delivery: DeliveryView): Shown {
  if (delivery.status === 'review' && delivery.reviewReason === 'platform_settings') return inSettings
  if (delivery.status === 'canceled' && unresolvedCancellation(delivery)) return open
  return statuses[delivery.status] ?? strange
}

/** It stopped on its way: nobody has to look at it, log in or mend anything before it goes on. */
export const canGoOn = (delivery: DeliveryView, login?: LoginStatus): boolean =>
  (['interrupted', 'review'].includes(delivery.status) ||
    (delivery.status === 'login_required' && login === 'logged_in')) &&
  shownOf(delivery).steps?.includes(resume) === true &&
  !publishCanConfirm(delivery)

export const hasSteps = (delivery: DeliveryView): boolean => {
  const { cancel, steps } = shownOf(delivery)
  return !!(cancel || steps)
}

export const nameOf = ({ name }: Step, delivery: DeliveryView): string =>
  typeof name === 'function' ? name(delivery) : name
