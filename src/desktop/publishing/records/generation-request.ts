import type { DraftContent, GeneratedDraft, PublishSettings } from '../../../shared/publishing/draft.ts'
import type { CopyField } from '../../../shared/publishing/draft-fields.ts'
import type { FileStamp } from '../../base/file-stamp.ts'

// A question to the model for the words of a work. It is kept with all that was paid for it, so that the same work is
// never paid for twice.

/** What the model is told of a work. */
export interface PublicationContext {
  persona: unknown
  brief: string
  template: { name: unknown; goal: unknown } | null
  shots: ContextShot[]
  assets: ContextAsset[]
  captions: { start: number; end: number; text: string }[]
  ratio: string
  duration: number // seconds; 0: unknown
  needsVideoAnalysis?: boolean

  bilibiliPartitions?: { id: string | number }[]
  bilibiliCreationStatements?: { id: string | number }[]
  publishPreferences?: Partial<PublishSettings>
  contentOnly?: true
  shortTitleSchemaVersion?: 1
  sharedCopySchemaVersion?: 1
  /** Only on its way to the model. */
  videoAnalysis?: VideoAnalysis
}

export interface ContextShot {
  text: string
  keywords: unknown[]
  assetId: string
  start?: number
  duration?: number
}

export interface ContextAsset {
  id: string
  name: string
  description: string
  tags: unknown[]
  analysis: string
}

export interface VideoAnalysis {
  description: string
  tags: unknown[]
  parts: unknown[]
}

/** The words as they came from the model, with what the user should look at. */
export interface CopySuggestion {
  title: string
  shortTitle?: string
  description: string
  tags: string[]
  copySchemaVersion?: 1
  fieldOrigins?: DraftContent['fieldOrigins']
  coverTime: number
  chapters: DraftContent['chapters']
  settings: Pick<PublishSettings, 'platforms'>
  copyFieldErrors?: Record<string, string>
  titleWarning?: string
  shortTitleWarning?: string
  generationNotice?: string
}

/** The words of a draft, which the model may write and the user may have changed meanwhile. */
export type Words = Pick<DraftContent, CopyField>
export type StartingContent = Required<Words> & { platforms: NonNullable<PublishSettings['platforms']> }

export interface GenerationRequest {
  requestId: string // also the key under which the model is paid
  owner: string
  workId: string
  fingerprint: string
  mode: 'cloud' | 'local'
  status: 'running' | 'retryable' | 'failed' | 'complete' | 'migrated_history'
  overwriteManual: boolean
  startingTitles?: Pick<StartingContent, 'title' | 'shortTitle'>
  startingContent?: StartingContent
  context: PublicationContext
  createdAt: number
  updatedAt: number

  visualAnalysis?: VideoAnalysis
  suggestion?: CopySuggestion
  titleReviewSuggestion?: CopySuggestion
  titleReviewWarning?: string
  result?: GeneratedDraft
  acknowledged?: boolean
  migration?: { remoteResultUnknown?: boolean }
}

/** A work's file, wherever it was when words were written for it. */
export type WorkFile = Omit<FileStamp, 'ctime'> & { path: string }

/** Says that a file under its new name is the one that earlier requests were made for. */
export interface SourceAlias {
  owner: string
  workId: string
  operationId: string
  contextHash: string
  fingerprints: string[]
  sourceKey: string
  source: WorkFile
  previousSource: WorkFile
}
