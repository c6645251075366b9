import { randomUUID } from 'node:crypto'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { ended, submissionOf } from './evidence.ts'

/** What the next attempt must not take over from the last one. */
const fresh = (platform: PlatformId): Partial<Delivery> =>
  Object.fromEntries(
    Object.entries(platformMetadata[platform].perAttempt).map(([key, kind]) => [
      key,
      kind === 'id' ? randomUUID() : null,
    ]),
  )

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
    ...fresh(delivery.platform),
  }
}
