import type { Delivery, DeliveryStatus } from '../../../shared/publishing/delivery.ts'

// After a post was sent the platform may want to see a person. What the delivery says meanwhile, as values.

export interface VerificationState {
  verificationRequired: boolean
  smsVerificationRequired?: boolean
  verificationKind?: string
}

export const submittedStatuses: ReadonlySet<DeliveryStatus> = new Set(['submitting', 'verification_required'])

export const verificationKind = ({ smsVerificationRequired, verificationKind }: VerificationState) =>
  smsVerificationRequired || verificationKind === 'sms' ? 'sms' : 'security'

export function waitForVerification(
  delivery: Delivery,
  state: VerificationState,
  label: string,
): Partial<Delivery> | undefined {
  if (!submittedStatuses.has(delivery.status)) return
  const kind = verificationKind(state)
  const task = kind === 'sms' ? `输入${label}短信验证码` : `完成${label}安全验证`
  const message = `请打开发布画面，${task}；完成后会自动确认发布结果`
  const told = delivery.status === 'verification_required' && delivery.verificationKind === kind
  if (told && delivery.message === message) return
  return { status: 'verification_required', verificationKind: kind, verificationRequestedAt: Date.now(), message }
}

export function verificationCompleted(delivery: Delivery): Partial<Delivery> | undefined {
  if (delivery.status !== 'verification_required') return
  const message = '验证已完成，正在等待平台确认发布结果'
  return { status: 'submitting', verificationKind: '', verificationCompletedAt: Date.now(), message }
}
