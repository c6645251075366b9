import type { UploadPageState } from '../engine/page-publisher.ts'
import type { ShownWords } from './caption.ts'

export interface CoverState {
  /** The picture that the page shows as the cover; empty when there is none, or more than one. */
  preview: string
  /** How many ways lead into the editor, and whether the one can be seen. */
  pickerCount: number
  pickerVisible: boolean
  /** Exactly one editor is open. */
  editor: boolean
  fileCount: number
  clearCount: number
  tabCount: number
  /** The editor holds what it was given, and can be closed. */
  ready: boolean
  /** Stands for the pictures in the editor. */
  rendered: string
}

/** 小红书's upload page as a look at it found it. */
export interface NotePageState extends UploadPageState, ShownWords {
  accountName: string
  titleCount: number
  descriptionCount: number
  uploadReady: boolean
  visibility: 'public' | 'private' | 'friends' | ''
  cover: CoverState
}
