import type { TalkRange } from './talk-cuts.ts'
/** When each piece of a narration is spoken, in milliseconds. */
export interface AlignmentUnit {
  text: string
  start: number
  end: number
}

/** Has it words, and a time of its own? */
export const isTimed = ({ text, start, end }: AlignmentUnit, earliest: number): boolean =>
  !!text && Number.isFinite(start) && Number.isFinite(end) && start >= earliest && end > start

export interface AlignmentResult {
  timestamp_unit: 'ms'
  units: AlignmentUnit[]
  text?: string
  method?: string
}

/** The input that an alignment task keeps. */
export interface AlignmentInput {
  speechId: string
  text: string
  duration?: number
  alignmentVersion: number
  method?: 'recognize'
  projectId?: string
  creationId?: string
  longAlignment?: boolean
  /** Of a chunk of a long narration, whose words are laid on the script only when all are heard. */
  rawRecognition?: boolean
  alignmentParent?: string
  segmentIndex?: number
  start?: number
  end?: number
}

/** What the task of an alignment keeps. */
export interface AlignmentRecord {
  alignment?: AlignmentResult
  alignmentSegments?: TalkRange[]
}
