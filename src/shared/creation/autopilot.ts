import type { TalkQuality } from '../narration/talk-quality-plan.ts'
import type { VisualElementSelection } from '../video/visual-elements.ts'
import type { WritingBatch, WritingInput } from './writing-request.ts'

// One-click creation: a subject becomes a finished video without further questions, singly or in batches.

/** The quality of the talking video, with the versions of price and configuration that the user agreed to. */
export interface QualityChoice {
  quality: TalkQuality
  resolution: string
  priceVersion?: number
  configVersion?: number
}

/** What the user chooses for one video, or for all of a batch. */
export interface AutopilotChoices extends Partial<QualityChoice> {
  projectId: string
  characterId: string
  voiceId: string
  direction: string
  duration?: number // seconds
  aspectRatio?: string
  subtitlePreset?: string
  visualElements?: VisualElementSelection | null
  materials?: string[]
}

export interface AutopilotRequest extends AutopilotChoices {
  creationId: string
  musicId?: string
  /** Of an item of a batch. */
  batchId?: string
  writingBatch?: WritingBatch
}

/** The input that a one-click task keeps. */
export type AutopilotInput = AutopilotRequest &
  QualityChoice & {
    duration: number
    aspectRatio: string
    durationPolicyVersion?: 1 // the script and its narration have to fit the duration
    subtitleMode: 'overlay'
    subtitlePreset: string
    musicId: string
    volume: number
    style: 'elements'
    visualElements: VisualElementSelection
    soundMode: 'light'
    soundVolume: number
    materials: string[]
  }

/** How a script and its narration were measured against the wanted length. */
export interface DurationValidation {
  version: 1
  targetSeconds: number
  minSeconds: number
  maxSeconds: number
  status: 'checking' | 'accepted' | 'needs-adjustment'
  attempts: DurationAttempt[]
  actualSeconds?: number
  acceptedAttempt?: number
}

/** Is the script of a creation none that was written for it here? Then the user has gone on by hand, and it is theirs. */
export const isUsersOwn = (script = '', { script: last, durationValidation }: AutopilotRecord): boolean =>
  !!script.trim() && script !== last && !durationValidation?.attempts.some(({ text }) => text === script)

/** Would going on bring the same refusal? Then the next script is a new one. */
export const isRejected = ({ attempts }: DurationValidation): boolean => attempts.at(-1)?.state === 'rejected'

export interface DurationAttempt {
  index: number
  range: { min: number; max: number } // characters
  text: string
  writeId: string
  speechId: string
  state: 'writing' | 'written' | 'speech' | 'accepted' | 'rejected'
  request?: WritingInput & { creationId: string }
  outputId?: string
  seconds?: number
  reason?: string
}

export interface BatchRequest extends AutopilotChoices {
  batchId: string
  creationIds: string[]
}

/** The input that a batch task keeps. */
export interface BatchInput {
  batchId: string
  projectId: string
  creationIds: string[]
  common: AutopilotChoices & QualityChoice
  count: number
}

/** One video of a batch. */
export interface BatchJob {
  creationId: string
  taskId?: string
  status: 'queued' | 'running' | 'succeeded' | 'failed' | 'unknown' | 'cancelled'
  message?: string
}

export interface BatchCounts {
  total: number
  completed: number
  failed: number
  pending: number
}

/** The tasks that a one-click creation has made so far. */
export interface AutopilotRecord {
  writeId?: string
  speechId?: string
  mainId?: string
  renderId?: string
  script?: string
  durationValidation?: DurationValidation
  batchContextFrozen?: boolean // it knows which scripts of its batch came before it
}

/** How far a batch is. */
export interface BatchRecord {
  jobs?: BatchJob[]
  current?: number // from 1
  pauseRequested?: boolean
}
