import type { AutopilotInput, AutopilotRecord, BatchInput, BatchRecord } from '../creation/autopilot.ts'
import type { OutputFrame } from '../creation/output-frame.ts'
import type { WritingPayload, WritingRecord } from '../creation/writing-request.ts'
import type {
  AvatarImageInput,
  AvatarProfileInput,
  AvatarProfileRecord,
  AvatarRecord,
  AvatarVideoInput,
  AvatarVideoRecord,
} from '../library/avatar.ts'
import type { PresenterAnalysisInput, PresenterAnalysisRecord } from '../library/library.ts'
import type { MediaInfo } from '../library/media.ts'
import type { MusicInput, MusicRecord } from '../library/music.ts'
import type { AlignmentInput, AlignmentRecord } from '../narration/alignment.ts'
import type { SpeechInput, SpeechRecord } from '../narration/speech-request.ts'
import type { TalkInput, TalkRecord } from '../narration/talk-request.ts'
import type { PublishCopyInput, PublishCopyRecord } from '../publishing/copy-task.ts'
import type { RenderInput, RenderRecord } from '../video/render-config.ts'
import type { QualityReport, RenderPlan } from '../video/render-plan.ts'
import type { LocalBilling } from './local-billing.ts'

// One long operation of the back end, as the task store keeps it and as the page sees it.

export type TaskStatus =
  | 'new'
  | 'queued'
  | 'running'
  | 'downloading'
  | 'planned' // a render that holds a finished plan and no video yet
  | 'succeeded'
  | 'failed' // safe to run again
  | 'unknown' // open at the service: may be asked for, never sent again by itself
  | 'interrupted' // a render with a plan, stopped by the end of the process
  | 'download-lost' // the result can be had again without a new charge
  | 'cancelled'
  | 'paused'

/** Where a task runs and how it is charged; decided once, when the task is made. */
export interface ExecutionRoute {
  executionMode: 'local' | 'cloud'
  billingMode: 'local_metered' | 'cloud_metered'
  routingVersion: number
}

/** What the input of any operation may name. */
export interface TaskLinks {
  /** What it is made for. */
  projectId?: string
  creationId?: string

  // what it is made from
  characterId?: string
  speechId?: string
  mainId?: string
  sourceSpeechId?: string
  imageTaskId?: string
  musicId?: string
  materials?: string[]

  // the task that it is a part of
  segmentOf?: string
  localSegmentOf?: string
  alignmentParent?: string

  // how its video looks
  subtitleMode?: string
  outputFrame?: OutputFrame
}

/** A charge as the account server settled it, or as it still stands open. */
export interface Billing {
  pending?: boolean
  settled?: boolean
  charge?: number
  message?: string
  [field: string]: unknown
}

/** How long making a video will take, in seconds, after what earlier ones took. */
export interface TimeEstimate {
  low: number
  high: number
  samples: number
}

/** How the service describes a finished output. */
export interface ServerResult {
  bytes?: number
  sha256?: string
  video_seconds?: number
  generation_seconds?: number
  audio_seconds?: number
  [field: string]: unknown
}

/** What every task has, whatever it does. */
export interface TaskBase {
  id: string // also the key of its charge
  fingerprint: string
  businessFingerprint?: string // the key of reuse: route and charging mode left out
  status: TaskStatus
  createdAt: number
  updatedAt?: number
  eventSequence?: number
  progressAttempt?: number // attempts after the first

  stage?: string
  progress?: number | null
  message?: string
  recovering?: boolean
  recoveryPaused?: boolean

  submitted?: boolean // on disk before anything is sent
  remoteId?: string
  generationStartedAt?: number
  estimate?: TimeEstimate | null
  queuePosition?: number
  serverResult?: ServerResult
  outputId?: string
  media?: MediaInfo
  artifacts?: Record<string, string> // media id of each kind
  warnings?: string[]

  billingOwner?: string
  billing?: Billing
  billingContext?: BillingContext
  callContext?: CallContext
  localJob?: LocalJob
  localBilling?: LocalBilling
  leftToCloud?: boolean // begun on this machine, which then couldn't go on with it

  detached?: boolean // its creation was deleted while it was open
  detachedAt?: number
  detachedShared?: boolean
  detachedOutcome?: string
  aside?: boolean // another form of something finished, which stands for both until the user takes this one
  artifactOnly?: boolean // what is left for a saved work whose creation was deleted
  needsNewCall?: boolean // its call has been answered, and asking for that answer again brings nothing
  retryTaskId?: string // the task that repeated this one at the user's wish
}

/** What an operation is asked for, and what its task keeps of its own. */
interface Kind<Input, Own> {
  input: Input
  own: Own
}

/** Every kind of task. A new one brings a line here, and its row of behaviour in the back end. */
export interface TaskTypes {
  write: Kind<WritingPayload, WritingRecord>
  speech: Kind<SpeechInput, SpeechRecord>
  talk: Kind<TalkInput, TalkRecord>
  align: Kind<AlignmentInput, AlignmentRecord>
  render: Kind<RenderInput, RenderRecord>
  music: Kind<MusicInput, MusicRecord>
  'avatar-image': Kind<AvatarImageInput, AvatarRecord>
  'avatar-video': Kind<AvatarVideoInput, AvatarVideoRecord>
  'avatar-profile': Kind<AvatarProfileInput, AvatarProfileRecord>
  'character-analysis': Kind<PresenterAnalysisInput, PresenterAnalysisRecord>
  autopilot: Kind<AutopilotInput, AutopilotRecord>
  'autopilot-batch': Kind<BatchInput, BatchRecord>
  'publish-copy': Kind<PublishCopyInput, PublishCopyRecord>
}

export type Operation = keyof TaskTypes
export type TaskInputs = { [O in Operation]: TaskTypes[O]['input'] & TaskLinks }

type Tasks = {
  [O in Operation]: TaskBase & { operation: O; payload: TaskInputs[O] & ExecutionRoute } & TaskTypes[O]['own']
}

/** A stored task. Once its operation is known, so is all that it holds. */
export type Task<O extends Operation = Operation> = Tasks[O]

/** The work of a worker on this machine. */
export interface LocalJob {
  kind: 'tts' | 'asr' | 'talk'
  status: 'queued' | 'running' | 'succeeded' | 'failed'
  startedAt: number
  /** Why it failed, in the user's words. */
  message?: string
  /** The worker itself said that this can't be done; otherwise the machine was in the way. */
  impossible?: boolean
  /** The user wants it made anew, whatever lies there half made. */
  anew?: boolean
}

/** What an admission said of an operation; a repeated one says the same. */
export interface BillingContext {
  capability: string
  priceVersion: number
  sourceKey?: string
  cloudStandardCredits?: number
  speechText?: string
  pronunciationVersion?: number
}

/** Names that the user knows the work by, for the account's history. */
export interface CallContext {
  purpose: string
  project_id?: string
  creation_id?: string
  character_id?: string
  project_name?: string
  creation_title?: string
  character_name?: string
}

interface Shown {
  executing: boolean
  attentionRequired: boolean
  renderStalled: boolean
  internal: boolean
  recoverable: boolean
  creationId?: string
  url?: string
  artifacts: Record<string, string>
  artifactURLs: Record<string, string>
}

/** A task as the page sees it. */
export type TaskView<O extends Operation = Operation> = Task<O> & Shown

/** Tasks in a list: what is done comes without its plan and the words with its models, and in a first list in brief. */
export interface TaskList {
  tasks: TaskView[]
  /** Names this list, so that the next one needs to tell only what is new. */
  at: number
  /** Those that were deleted, when the list tells only what is new. */
  gone?: string[]
}

/** The answer of a finished media task. */
export interface TaskResult extends Partial<MediaInfo> {
  id: string
  subtitleMode: string
  outputId?: string
  remoteId?: string
  url?: string
  outputFrame?: OutputFrame
  plan?: RenderPlan
  quality?: QualityReport
  warnings: string[]
  artifacts: Record<string, string>
}
