import type { OutputFrame } from '../creation/output-frame.ts'
import type { TaskLinks } from '../tasks/task.ts'
import type { ArtworkRecord } from './generated-artwork.ts'
import type { PlanningAttempt, QualityReport, RenderPlan } from './render-plan.ts'
import type { ChatRequest, LocalStoryboardChunk, StoryboardChunk } from './storyboard-chunks.ts'
import type { VisualElementSelection } from './visual-elements.ts'

/** What the page asks to have composed. */
export interface RenderConfig {
  projectId: string
  creationId?: string
  mainId: string // the talking video
  subtitlePreset?: string // "none" or a caption preset
  musicId?: string
  volume?: number // of the music, in percent
  style?: string
  materials?: string[]
  disabledEffects?: number[]
  soundMode?: string
  soundVolume?: number
  visualElements?: VisualElementSelection | null
  planOnly?: boolean
  planId?: string // the render whose plan is to be used
  subtitleMode?: 'overlay' | 'burned'
  previewSeconds?: number
}

/** The forms that plans have had, told by their `compositionVersion`. */
export const planForms = {
  usable: 13, // an older one is never gone on with
  ownMotion: 15, // since then motion is made for each narration
  current: 15,
  retimed: 16, // a finished plan whose moments were found anew
}

/** The stored input of a render: the choices of its configuration, completed and checked. */
export interface RenderInput extends TaskLinks {
  compositionVersion: number
  generatedMotion: boolean
  subtitleMode: 'overlay' | 'burned'
  previewSeconds?: number
  visualElements: VisualElementSelection | null
  soundMode: string
  soundVolume: number
  requestedMaterials: string[]
  outputFrame: OutputFrame
  projectId: string
  mainId: string
  subtitlePreset: string
  musicId: string
  volume: number
  style: string
  materials: string[]
  disabledEffects: number[]
  renderer: string
  rendererVersion: string
  revision?: string
  recomposeOf?: string
  recomposeRequestId?: string
  planningRetryOf?: string // the task whose plan never came
}

/** A render with a plan, named by the creation that it belongs to. */
export interface PlanRequest {
  planId: string
  projectId: string
  creationId?: string
}

/** The first seconds of a creation in its style: a page that plays by itself, or a video. */
export interface StylePreview {
  id: string // the task that holds the plan
  plan: RenderPlan
  duration: number
  html?: string
  url?: string
  width?: number
  height?: number
}

export interface OptionPreviewRequest {
  projectId: string
  creationId?: string
  mainId: string
  visualElements: VisualElementSelection
  key: string
  value: string
  materials?: string[]
  subtitlePreset?: string
}

/** What the task of a render keeps. */
export interface RenderRecord extends ArtworkRecord {
  plan?: RenderPlan
  subtitlesCorrectedAt?: number // by the user, not taken over from another plan
  planningAttempt?: PlanningAttempt
  localPlanningExhausted?: boolean
  storyboardChunks?: StoryboardChunk[]
  localStoryboardChunks?: LocalStoryboardChunk[]
  modelRequest?: ChatRequest
  modelResponse?: { model: string; content?: string; usage?: unknown }
  renderIntent?: 'plan' | 'render'
  sourceSeconds?: number // of the talking video, by which it is charged
  renderAttemptStartedAt?: number
  renderReceipt?: { bytes: number; sha256: string; completedAt: number }
  previewScriptIds?: string[] // files that its live previews load
  quality?: QualityReport
  lastProgressAt?: number
  progressSavedAt?: number
}
