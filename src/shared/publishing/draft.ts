import type { draftFields } from './draft-fields.ts'
import type { PlatformId } from './platforms.ts'

// What a work says when it is published: the words, covers and settings that the user chose.

export type CoverIds = Record<'portrait' | 'landscape', string> // empty text: none
/** Bytes of a picture that becomes a cover. */
export const LARGEST_COVER = 20 << 20

export type CoverAspect = 'original' | 'portrait' | 'landscape'

export interface BilibiliPostSettings {
  copyright: 'original' | 'repost'
  partitionId: string
  source: string
  creationStatementId: string
}

/** Words and settings of one platform; what is absent comes from the work. */
export interface PlatformSettings {
  title?: string
  description?: string
  tags?: string[]
  [setting: string]: unknown
}

export interface PublishSettings {
  visibility: 'public' | 'friends' | 'private'
  allowDownload: boolean
  scheduleAt: string // a UTC time to the minute; empty: at once
  declaration: '' | 'original' | 'ai'
  scheduleScope?: 'work' // one time for every platform
  bilibili: BilibiliPostSettings
  location: string
  collection: string
  hotspot: string
  platforms?: Partial<Record<PlatformId, PlatformSettings>>
  [extra: string]: unknown
}

export interface PublishChapter {
  start: number // seconds
  title: string
}

export type FieldOrigin = 'ai' | 'manual'

type Checked = { [Name in keyof typeof draftFields]: ReturnType<(typeof draftFields)[Name]['check']> }
type Optional = { [Name in keyof Checked]: undefined extends Checked[Name] ? Name : never }[keyof Checked]

/** The words, covers and settings of a work as the user edits them: `draftFields` declares each. */
export type DraftContent = Omit<Checked, Optional> & Partial<Pick<Checked, Optional>>

export interface PublishDraft extends DraftContent {
  workId: string
  owner: string
  updatedAt: number
}

/** Words that the model wrote for a work, with what the user should look at. */
export interface GeneratedDraft extends DraftContent {
  generatedAt: number
  generationRequestId: string
  titleWarning?: string
  generationNotice?: string
  shortTitleWarning?: string
  copyFieldErrors?: Record<string, string>
  platformWarnings?: Partial<Record<PlatformId, string>>
  workId: string
  updatedAt: number
}
