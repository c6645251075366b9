import type { DraftContent } from '../../../shared/publishing/draft.ts'

// What 快手's own services answer, as far as it leaves the page.

export type MediaKind = 'video' | 'cover'

export interface VideoReceipt {
  fileId: string
  width: number
  height: number
  videoDuration: number // milliseconds
  /** 快手 has made a cover of the first frame. */
  hasDefaultCover: boolean
}

export interface CoverReceipt {
  coverKey: string
}

export interface PostOrder {
  draft: DraftContent
  fileId: string
  /** A picture of the user's own was uploaded. */
  cover: boolean
}

export interface BuiltPost {
  ready: true
  fileId: string
  caption: string
}
