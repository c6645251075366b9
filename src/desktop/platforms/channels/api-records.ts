import type { CoverIds, DraftContent } from '../../../shared/publishing/draft.ts'

// What 视频号's own services answer, as far as it leaves the page: no address of anything.

export type MediaKind = 'video' | 'portrait' | 'landscape'

export interface MediaReceipt {
  uuid: string
  size: number
}

/** What is up for a delivery. It lies in the page that took it, and in no other. */
export interface ChannelsMedia {
  video: MediaReceipt
  portrait: MediaReceipt
  landscape: MediaReceipt | null
  coverIds: CoverIds
}

export interface ChannelsOrder {
  draft: DraftContent
  videoUuid: string
  landscape: boolean
  /** Names this attempt to the platform, so that it can tell a repetition. */
  clientId: string
}
