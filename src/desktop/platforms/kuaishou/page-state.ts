import type { UploadPageState } from '../engine/page-publisher.ts'

export type SettingName =
  'visibility' | 'publishMode' | 'allowDownload' | 'allowSameFrame' | 'showNearby' | 'declaration' | 'scheduleAt'

/** A setting as the page shows it. */
export interface SettingState {
  /** It is there exactly once, with all its options. */
  available: boolean
  /** Of boxes "true" or "false": whether something is granted, however the page puts that. */
  value: string | null
  expanded?: boolean
  /** 快手 takes no post without it. */
  required?: boolean
}

export interface CoverDialog {
  /** How many places it has for a picture, and how many tabs that lead there. */
  inputs: number
  tabs: number
  /** It shows the picture that it was given. */
  ready: boolean
  confirm: boolean
}

/** 快手's upload page as a look at it found it. */
export interface KuaishouPageState extends UploadPageState {
  descriptionCount: number
  description: string
  uploadComplete: boolean
  /** What lies over the form. */
  card: '' | 'survey' | 'guide'
  settings: Record<SettingName, SettingState>
  cover: { preview: string; pickers: number }
  coverDialog?: CoverDialog
}
