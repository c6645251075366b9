import type { UploadPageState } from '../engine/page-publisher.ts'
import type { SettingState } from './settings.ts'

export type CoverKind = 'portrait' | 'landscape'

export interface CoverState {
  inputCount: number
  pickerCount: number
  /** Stands for the one picture that is shown; empty when there is none, or more than one. */
  preview: string
  file: string
}

/** 抖音's upload page as a look at it found it. */
export interface DouyinPageState extends UploadPageState {
  topics: string[]
  smsVerificationRequired: boolean
  titleCount: number
  descriptionCount: number
  imageCount: number
  title: string
  description: string
  success: boolean
  settings: Record<string, SettingState>
  covers: Record<CoverKind, CoverState>
  coverDialog: boolean
  coverDialogKind: CoverKind | ''
  coverDialogFileCount: number
  coverDialogConfirm: boolean
  coverPrompt: boolean
  coverPromptSkip: boolean
}
