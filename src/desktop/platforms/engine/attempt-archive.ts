import { randomUUID } from 'node:crypto'
import type { Delivery, PublishSubmission } from '../../../shared/publishing/delivery.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { apiKeys, apiSubmission } from './api-records.ts'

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
  const submission = apiSubmission(delivery)
  const { status, verification, verifiedAt } = delivery
  if (!submission || status !== 'interrupted' || verification !== 'user' || !answers(verifiedAt, submission)) return
  const keys = apiKeys(delivery.platform)
  const outcome = 'explicitly-confirmed-not-published'
  const entry = { ...submission, result: delivery[keys.result] ?? null, outcome, verifiedAt }
  return {
    status: 'queued',
    [keys.history]: [...((delivery[keys.history] as object[] | undefined) ?? []), entry],
    [keys.submission]: null,
    [keys.result]: null,
    verification: '',
    verifiedAt: null,
    verificationInterrupted: false,
    ...fresh(delivery.platform),
  }
}

const answers = (verifiedAt: unknown, { startedAt }: PublishSubmission): verifiedAt is number =>
  Number.isFinite(verifiedAt) && Number.isFinite(startedAt) && startedAt > 0 && (verifiedAt as number) >= startedAt
