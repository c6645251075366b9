import type { MaterialInsert } from './render-plan.ts'
import type { SubtitleCue } from './subtitle-types.ts'

// What the user changes in a finished plan.

export interface CueEdit {
  text: string
  start: number
  end: number
  keyword?: string
  materialId?: string
  sourceStart?: number
  insertStart?: number
  insertEnd?: number
  layout?: MaterialInsert['layout']
}

export interface PlanEdit {
  title?: string
  cues: CueEdit[]
}

export type PackagingEdit = PlanEdit | { kind: 'subtitles'; cues: SubtitleCue[] }
