import type { DraftContent } from '../../../shared/publishing/draft.ts'

// What 抖音's own services answer, as far as it leaves the page.

export interface VideoReceipt {
  vid: string
  duration: number
  width: number
  height: number
  coverUri: string
  uri: string
}

export interface ImageReceipt {
  uri: string
  width: number
  height: number
}

export type MediaKind = 'video' | 'portrait' | 'landscape'

export interface DouyinMedia {
  video: VideoReceipt
  portrait: ImageReceipt | null
  landscape: ImageReceipt | null
}

export interface DouyinPost extends DouyinMedia {
  draft: DraftContent
  creationId: string
}

export interface BuiltPost {
  ready: true
  fields: string[]
  title: string
  tagNames: string[]
  videoId: string
}
