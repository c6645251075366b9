import type { Delivery, DeliveryStatus } from './delivery.ts'

// What each status of a delivery means for everybody who asks about one.

interface StatusRule {
  /** What it becomes when the application ends or dies: nothing that may have been sent is ever sent again. */
  stopped?: 'interrupted' | 'unknown'
  /** Cancelling is possible; "open" leaves the question whether the platform has the post. */
  cancel?: 'clean' | 'open'
  /** The one request may have left. */
  sent?: true
  /** Its window can be watched, and is only hidden when the user closes it. */
  watch?: true
  /** The account can't be logged in, checked or removed meanwhile. */
  busy?: true
  /** The account can't be removed. */
  keepsAccount?: true
  /** Every other delivery of the account waits for the user. */
  stopsAccount?: true
  /** Nothing more comes of it. */
  finished?: true
}

const rules: Record<DeliveryStatus, StatusRule> = {
  queued: { stopped: 'interrupted', cancel: 'clean', busy: true, keepsAccount: true },
  preparing: { stopped: 'interrupted', cancel: 'clean', watch: true, busy: true, keepsAccount: true },
  uploading: { stopped: 'interrupted', cancel: 'clean', watch: true, busy: true, keepsAccount: true },
  login_required: { cancel: 'clean', watch: true, busy: true, keepsAccount: true, stopsAccount: true },
  review: { cancel: 'clean', watch: true, busy: true, keepsAccount: true },
  submitting: { stopped: 'unknown', sent: true, watch: true, busy: true, keepsAccount: true },
  verification_required: {
    stopped: 'unknown',
    cancel: 'open',
    sent: true,
    watch: true,
    busy: true,
    keepsAccount: true,
    stopsAccount: true,
  },
  unknown: { cancel: 'open', sent: true, watch: true, keepsAccount: true },
  interrupted: { cancel: 'clean' },
  published: { sent: true, finished: true },
  canceled: { finished: true },
  unsupported: { cancel: 'clean', finished: true },
}

export const isDeliveryStatus = (value: string): value is DeliveryStatus => Object.hasOwn(rules, value)

export const statusRule = (status: DeliveryStatus): StatusRule => rules[status]

type Cancellation = Pick<
  Delivery,
  'status' | 'cancellationNeedsReconcile' | 'cancellationResult' | 'canceledAfterSubmission'
>

/** A cancelled delivery of which nobody has said yet whether the platform has the post. */
export function unresolvedCancellation(delivery: Cancellation): boolean {
  const { status, cancellationNeedsReconcile, cancellationResult, canceledAfterSubmission } = delivery
  const answered = cancellationResult === 'published' || cancellationResult === 'not_published'
  const asked = canceledAfterSubmission === true || cancellationResult === 'unconfirmed'
  return status === 'canceled' && (cancellationNeedsReconcile === true || (asked && !answered))
}

export const canCancel = ({ status }: Pick<Delivery, 'status'>): boolean => rules[status].cancel !== undefined

/** Nothing more comes of it, neither from the platform nor from the user. */
export const isFinished = (delivery: Cancellation): boolean =>
  rules[delivery.status].finished === true && !unresolvedCancellation(delivery)

/** Whether its account has to stay: it is on its way, or its end is still open. */
export const keepsAccount = (delivery: Cancellation): boolean =>
  rules[delivery.status].keepsAccount === true || unresolvedCancellation(delivery)

export const ACCOUNT_KEPT = '请先处理或取消此账号的发布任务，结果待核对的记录需先确认'

/** So many deliveries of one account have a window at a time. */
export const PLACES = 2

/** Stops every other delivery of its account until the user has been there. */
export const stopsAccount = (delivery: Cancellation & Pick<Delivery, 'verificationInterrupted'>): boolean =>
  !isFinished(delivery) && (rules[delivery.status].stopsAccount === true || delivery.verificationInterrupted === true)
