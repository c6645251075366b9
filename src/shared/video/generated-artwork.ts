import type { ModelAnswer, Unread } from '../model-answer.ts'
import type { RenderPlan, StoryboardScene } from './render-plan.ts'
import type { ChatRequest } from './storyboard-chunks.ts'

// Graphics that a language model designed for one narration, and how far the work on them has come.

/** A drawing with its own script, for a layer that it can't leave. */
export interface Artwork {
  version: 1
  concept: string
  html: string
  css: string
  js: string
  assetIds: string[] // the materials that it shows
  validated?: true
}

/** One drawing for each part of a scene. */
export interface SceneArtwork {
  version: 2
  sceneVersion: 1
  designWidth: number
  designHeight: number
  validated: true
  parts: { sceneId: string; artwork: Artwork }[]
  assetIds: string[]
}

export type GeneratedArtwork = Artwork | SceneArtwork

/** Why the storyboard's own components stand in the place of a drawing, or of some. */
export interface ArtworkFallback {
  reason: string
  at: number
  partial?: true
  sceneIds?: string[]
  needless?: true // there was nothing to draw, and there won't be
}

/** What a drawing showed at one moment. */
export interface ArtworkSample {
  time: number
  visible: number
  unsafeText: string[]
  overflow: string[]
  smallText: string[]
  collisions: { kind: 'text' | 'icon' | 'sheet'; text: string; other: string }[]
  largest?: number // pixels: the size of the largest words that can be read
  largestText?: string
  said?: number // the same without the scene's heading, where more is written
  saidText?: string
  filled?: number // how much of its room words, pictures and blocks of colour take
  empty?: number // how much of its height lies bare in one piece
  waits?: string[] // texts that their block stands there without
}

export interface PreflightReport {
  passed: boolean
  problems?: string[]
  left?: string[] // scenes that the storyboard's own components show better
  samples: ArtworkSample[]
}

export interface ArtworkAttempt {
  state: 'submitted' | 'responded' | 'invalid' | 'succeeded' | 'unknown' | 'fallback' | 'scenes' | 'partial'
  validationVersion?: number
  lifecycleVersion?: number
  attempt?: 1 | 2
  startedAt?: number
  request?: ChatRequest
  content?: string // the candidate: as it came, or as it was repaired
  model?: string
  usage?: unknown
  error?: string
  report?: PreflightReport
  patchResponse?: string
  patchApplied?: true

  // made scene by scene
  version?: 1
  sceneId?: string
  completed?: number
  total?: number
}

export interface SceneAttempt {
  index: 0 | 1
  request: ChatRequest
  state: 'submitted' | 'responded' | 'unknown' | 'invalid' | 'succeeded'
  response?: Unread<ModelAnswer>
  error?: string
}

export interface SceneRow {
  scene: StoryboardScene
  fingerprint: string
  state: 'new' | 'submitted' | 'responded' | 'unknown' | 'invalid' | 'succeeded' | 'fallback'
  attempts: SceneAttempt[]
  artwork?: Artwork
  report?: PreflightReport
  retryVersion?: number // how often the user had it made anew
}

/** What the task of a render keeps of it. */
export interface ArtworkRecord {
  artworkAttempt?: ArtworkAttempt
  artworkFeedback?: { content: string; error: string }
  localArtworkScenes?: { version: 1; rows: SceneRow[]; anew?: true } // the user had a finished one made anew
}

/** A render whose graphics fell back, or never came: the user may have them made anew, unless the first are on their way. */
export function mayRemakeArtwork({ plan, artworkAttempt: attempt }: ArtworkRecord & { plan?: RenderPlan }): boolean {
  if (!plan) return false
  if (plan.generatedArtworkFallback) return !plan.generatedArtworkFallback.needless
  const isLost = attempt?.state === 'submitted' || attempt?.state === 'unknown'
  return !!attempt && !plan.generatedArtwork?.validated && !isLost
}
