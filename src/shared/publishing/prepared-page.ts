import type { DeliveryView } from './delivery.ts'
import { platformMetadata } from './platforms.ts'
import { recordKeys } from './record-keys.ts'

/** Does it go through the services of the platform's page instead of its form? */
export const usesApi = (delivery: DeliveryView): boolean =>
  delivery[recordKeys(delivery.platform).services.mode] === 'api'

/** Has a page been filled for just this work and account, and is it the one that the user can look at? */
export function isPagePrepared(delivery: DeliveryView): boolean {
  const { platform, workId, uploadSession, reviewSurfaceKind, reviewPageToken = '' } = delivery
  const isShown = usesApi(delivery)
    ? platformMetadata[platform].looksAt === 'filled-page' &&
      reviewSurfaceKind === 'mounted-api' &&
      reviewPageToken.length >= 8
    : reviewSurfaceKind === 'native'
  return (
    isShown &&
    delivery.preparedForReview === true &&
    !!uploadSession &&
    delivery.reviewSurfaceSession === uploadSession &&
    delivery.uploadWorkId === workId &&
    delivery.reviewSurfaceWorkId === workId &&
    delivery.reviewSurfaceAccountId === delivery.accountId
  )
}
