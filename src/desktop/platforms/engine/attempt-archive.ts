import { randomUUID } from 'node:crypto'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { ended, type Outcome, serviceValues, submissionOf } from './evidence.ts'

/** What the next attempt must not take over from the last one. */
const fresh = (platform: PlatformId): Partial<Delivery> =>
  serviceValues(platform, { media: null, attempt: randomUUID() })

/**
 * What a delivery becomes once the user has said that its attempt isn't on the platform: queued again, the attempt in
 * its history. Nothing when there is no such word, or when it is older than the attempt. Its window has to be closed.
 */
export function archiveConfirmed(delivery: Delivery): Partial<Delivery> | undefined {
  const { status, verification, verifiedAt, publishAttempt } = delivery
  const { startedAt = publishAttempt?.startedAt ?? 0 } = submissionOf(delivery) ?? {}
  if (status !== 'interrupted' || verification !== 'user' || !verifiedAt || verifiedAt < startedAt) return
  return {
    status: 'queued',
    ...ended(delivery, 'explicitly-confirmed-not-published'),
    verification: '',
    verifiedAt: null,
    verificationInterrupted: false,
    // Whoever had cancelled that attempt may cancel the next one for free.
    canceledAfterSubmission: undefined,
    cancellationNeedsReconcile: undefined,
    cancelPreviousStatus: undefined,
    ...fresh(delivery.platform),
  }
}

/** The page has to be filled, and looked at, once more. */
export const unprepared: Partial<Delivery> = {
  preparedForReview: false,
  reviewApprovedSession: '',
  reviewApprovedPageToken: '',
  reviewReason: 'native_prepare',
}

/** What a delivery becomes whose attempt surely left no post behind: it can be sent again, or given up for free. */
export const unsent = (delivery: Delivery, outcome: Outcome): Partial<Delivery> => ({
  status: 'review',
  ...ended(delivery, outcome),
  ...(outcome === 'refused-by-platform' && fresh(delivery.platform)),
  publicationConfirmation: undefined,
  // The page remembers the attempt, so the next one begins on a fresh page.
  uploadSession: undefined,
  ...unprepared,
})
