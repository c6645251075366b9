import type { UploadPageState } from '../engine/page-publisher.ts'

/** The cover, and the editor for it, which may cut a picture to two shapes. */
export interface CoverState {
  /** The picture that the page shows as the cover; empty when there is none, or more than one. */
  preview: string
  editor: boolean
  fileCount: number
  /** A picture of ours is in the editor, in every shape. */
  loaded: boolean
  /** It changes both shapes together, or has only one. */
  together: boolean
  /** It asks whether a change of one shape is meant for the other, too. */
  asks: boolean
  canSave: boolean
}

/** The settings as the form shows them; empty for what it doesn't show, or shows twice. */
export interface ShownSettings {
  partition: string
  partitionOpen: boolean
  /** The page asks for a partition in two steps. */
  nested: boolean
  statement: string
  /** Undefined while the list opens or closes. */
  statementOpen: boolean | undefined
  copyright: 'original' | 'repost' | ''
  source: string
  visibility: 'public' | 'private' | ''
  /** Whether there is more behind a heading that is still closed. */
  moreClosed: boolean
  scheduled: boolean
  /** Other covers are tried out on the platform's users. */
  coverTest: boolean
}

/** 哔哩哔哩's upload page as a look at it found it. */
export interface ArchivePageState extends UploadPageState {
  titleCount: number
  title: string
  descriptionCount: number
  description: string
  tags: string[]
  tagInputCount: number
  /** What stands there isn't a tag yet. */
  tagInput: string
  /** Exactly one video, and it is up. */
  uploadReady: boolean
  blockingDialog: boolean
  cover: CoverState
  settings: ShownSettings
}
