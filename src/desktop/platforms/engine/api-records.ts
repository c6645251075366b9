import type { Delivery, PublishReceipt, PublishSubmission } from '../../../shared/publishing/delivery.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'

// Where a delivery keeps what the platform page's own services did for it. Stored files rely on these names.

export function apiKeys(platform: PlatformId) {
  const { records: prefix } = platformMetadata[platform]
  return {
    mode: `${prefix}PublicationMode`,
    stage: prefix === 'channels' ? 'channelsStage' : `${prefix}ApiStage`,
    uid: `${prefix}ApiUid`,
    media: `${prefix}ApiMedia`,
    submission: `${prefix}ApiSubmission`,
    result: `${prefix}ApiResult`,
    receipt: `${prefix}ApiReceipt`,
    history: `${prefix}ApiSubmissionHistory`,
  } as const
}

export const apiMode = (delivery: Delivery) => delivery[apiKeys(delivery.platform).mode] as 'api' | 'dom' | undefined

export const apiSubmission = (delivery: Delivery) =>
  (delivery[apiKeys(delivery.platform).submission] ?? undefined) as PublishSubmission | undefined

export const apiReceipt = (delivery: Delivery) =>
  (delivery[apiKeys(delivery.platform).receipt] ?? undefined) as PublishReceipt | undefined
