import type { AutopilotInput, BatchInput, BatchJob, DurationValidation } from '../creation/autopilot.ts'
import type { OutputFrame } from '../creation/output-frame.ts'
import type { TextResult, WritingPayload } from '../creation/writing-request.ts'
import type { Head } from '../face/head.ts'
import type { AvatarImageInput, AvatarProfileInput, AvatarVideoInput, VoiceExtraction } from '../library/avatar.ts'
import type { PersonProfile } from '../library/avatar-profile.ts'
import type { MediaInfo } from '../library/media.ts'
import type { AlignmentInput, AlignmentResult } from '../narration/alignment.ts'
import type { SpeechInput, SpeechSegment } from '../narration/speech-request.ts'
import type { TalkPlan, TalkRange } from '../narration/talk-cuts.ts'
import type { TalkInput } from '../narration/talk-request.ts'
import type { RenderInput } from '../video/render-config.ts'
import type { PlanningAttempt, QualityReport, RenderPlan } from '../video/render-plan.ts'
import type { ChatRequest, LocalStoryboardChunk, StoryboardChunk } from '../video/storyboard-chunks.ts'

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
  | 'publish-copy'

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
  imageTaskId?: string
  musicId?: string
  segmentOf?: string
  localSegmentOf?: string
  alignmentParent?: string
  planningRetryOf?: string
  recomposeOf?: string
  retryOf?: string
  batchId?: string
}

/** A piece of instrumental music for a project. */
export interface MusicInput {
  name: string
  prompt: string
  duration: number // seconds
}

/** A look at a presenter's video, charged by its seconds. */
export interface PresenterAnalysisInput {
  characterId: string
  assetUnits: Record<string, number>
  analysisVersion: 1
}

/** A question for the words that a finished work is published with. */
export interface PublishCopyInput {
  purpose: 'publish-metadata'
  publishingOperation: string
  messages: { role: string; content: unknown }[]
}

/** The input of each operation, as its caller gives it. */
export interface TaskInputs {
  write: WritingPayload & TaskLinks
  speech: SpeechInput & TaskLinks
  talk: TalkInput & TaskLinks
  align: AlignmentInput & TaskLinks
  render: RenderInput
  music: MusicInput & TaskLinks
  'avatar-image': AvatarImageInput & TaskLinks
  'avatar-video': AvatarVideoInput & TaskLinks
  'avatar-profile': AvatarProfileInput & TaskLinks
  'character-analysis': PresenterAnalysisInput & TaskLinks
  autopilot: AutopilotInput & TaskLinks
  'autopilot-batch': BatchInput & TaskLinks
  'publish-copy': PublishCopyInput & TaskLinks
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
  generationStartedAt?: number
  estimate?: TimeEstimate | null
  queuePosition?: number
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
  artifactOnly?: boolean // what is left for a saved work whose creation was deleted
  textResult?: TextResult
  retryTaskId?: string // the task that repeated this one at the user's wish

  presenterHead?: Head | null // where a talk has it; null: it couldn't be found
  segments?: SpeechSegment[]
  talkSegments?: TalkRange[]
  alignmentSegments?: TalkRange[]
  alignment?: AlignmentResult
  highQualityPlanCache?: { version: string; audioHash: string; plan: TalkPlan }
  referenceCycleVersion?: 1 // the presenter's movement goes on from part to part
  segmentIndex?: number
  segmentCount?: number
  replacedBy?: string
  cancelledBeforeSubmission?: boolean
  localJob?: LocalJob
  localBilling?: LocalBilling

  localPlanningExhausted?: boolean
  plan?: RenderPlan
  planningAttempt?: PlanningAttempt
  storyboardChunks?: StoryboardChunk[]
  localStoryboardChunks?: LocalStoryboardChunk[]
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

  // the tasks that a one-click creation has made so far
  writeId?: string
  speechId?: string
  mainId?: string
  renderId?: string
  script?: string
  durationValidation?: DurationValidation
  batchContextFrozen?: boolean // it knows which scripts of its batch came before it

  // of a batch of one-click creations
  jobs?: BatchJob[]
  current?: number // from 1
  pauseRequested?: boolean

  analysisAttempt?: boolean // its question may have been sent
  assetId?: string // the material that generated music became

  // of digital people
  submitAcknowledged?: boolean // the service has said that it holds the task
  cloud_submitted_at_ms?: number
  cloud_completed_at_ms?: number
  voiceExtraction?: VoiceExtraction
  voiceId?: string // the own voice that was taken from the video
  savedCharacterId?: string // the presenter that the video became
  person?: PersonProfile // that was suggested
  name?: string
}

/** The work of a run on this machine. */
export interface LocalJob {
  status: string
  message?: string
  [field: string]: unknown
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
