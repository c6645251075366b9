import type { AlignmentResult } from './alignment.ts'
import type { MediaInfo } from './media.ts'
import type { OutputFrame } from './output-frame.ts'
import type { RenderInput } from './render-config.ts'
import type { PlanningAttempt, QualityReport, RenderPlan } from './render-plan.ts'
import type { ChatRequest, LocalStoryboardChunk, StoryboardChunk } from './storyboard-chunks.ts'

// One long operation of the back end, as the task store keeps it and as the page sees it.

export type Operation =
  | 'write'
  | 'speech'
  | 'talk'
  | 'align'
  | 'render'
  | 'music'
  | 'avatar-image'
  | 'avatar-video'
  | 'avatar-profile'
  | 'character-analysis'
  | 'autopilot'
  | 'autopilot-batch'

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
  | 'download-lost' // the result can be fetched again without new work
  | 'cancelled'
  | 'paused'

/** Where a task runs and how it is charged; decided once, when the task is made. */
export interface ExecutionRoute {
  executionMode: 'local' | 'cloud'
  billingMode: 'local_metered' | 'cloud_metered'
  routingVersion: number
}

/** What the input of any operation may name: the creation it belongs to and the tasks it builds on. */
export interface TaskLinks {
  segmentation?: string
  subtitleMode?: string
  outputFrame?: OutputFrame
  materials?: string[]
  requestedMaterials?: string[]
  projectId?: string
  creationId?: string
  characterId?: string
  speechId?: string
  mainId?: string
  sourceSpeechId?: string
  segmentOf?: string
  localSegmentOf?: string
  alignmentParent?: string
  planningRetryOf?: string
  recomposeOf?: string
  retryOf?: string
}

/** The input of each operation, as its caller gives it. */
export interface TaskInputs {
  write: TaskLinks
  speech: TaskLinks
  talk: TaskLinks
  align: TaskLinks
  render: RenderInput
  music: TaskLinks
  'avatar-image': TaskLinks
  'avatar-video': TaskLinks
  'avatar-profile': TaskLinks
  'character-analysis': TaskLinks
  autopilot: TaskLinks
  'autopilot-batch': TaskLinks
}

/** A charge as the account server settled it, or as it still stands open. */
export interface Billing {
  pending?: boolean
  settled?: boolean
  charge?: number
  message?: string
  [field: string]: unknown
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

export interface Task<O extends Operation = Operation> {
  id: string // also the key of its charge
  operation: O
  payload: TaskInputs[O] & TaskLinks & ExecutionRoute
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
  serverResult?: ServerResult
  outputId?: string
  media?: MediaInfo

  billingOwner?: string
  billing?: Billing
  billingContext?: BillingContext
  callContext?: CallContext

  detached?: boolean // its creation was deleted while it was open
  detachedAt?: number
  detachedShared?: boolean
  detachedOutcome?: string
  artifactOnly?: boolean
  retryTaskId?: string

  segments?: unknown[]
  talkSegments?: unknown[]
  alignmentSegments?: unknown[]
  alignment?: AlignmentResult
  localBilling?: LocalBilling

  plan?: RenderPlan
  planningAttempt?: PlanningAttempt
  storyboardChunks?: StoryboardChunk[]
  localStoryboardChunks?: LocalStoryboardChunk[]
  localPlanningExhausted?: boolean
  modelRequest?: ChatRequest
  modelResponse?: { model: string; content?: string; usage?: unknown }
  renderIntent?: 'plan' | 'render'
  renderAttemptStartedAt?: number
  renderReceipt?: { bytes: number; sha256: string; completedAt: number }
  previewScriptIds?: string[]
  artifacts?: Record<string, string> // media id of each kind
  warnings?: string[]
  quality?: QualityReport
  lastProgressAt?: number
  progressSavedAt?: number
}

/** The charge of a run on this machine. */
export interface LocalBilling {
  phase: 'admitting' | 'running' | 'terminal' | 'completing' | 'settled'
  request?: { request_key: string; device_id: string; [field: string]: unknown }
  response?: unknown
  receipt?: unknown
  completion?: { status: string; request_key: string; device_id: string; [field: string]: unknown }
}

/** What an admission said of an operation; a repeated one says the same. */
export interface BillingContext {
  capability: string
  priceVersion: number
  sourceKey?: string
  cloudStandardCredits?: number
  speechText?: string
  pronunciationVersion?: string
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

export interface TaskView extends Task {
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
