import type { VisualTheme } from './color-themes.ts'
import type { ArtworkFallback, GeneratedArtwork } from './generated-artwork.ts'
import type { SubtitleCue } from './subtitle-types.ts'
import type { VisualElementSelection } from './visual-elements.ts'

// What a video is composed from. Times are in seconds, rounded to the millisecond.

export interface PlanCue {
  start: number
  end: number
  text: string
  sentenceIndex: number
}

export interface EmphasisMark {
  cueIndex: number
  keyword: string
  start: number
  end: number
}

export interface MaterialInsert {
  cueIndex?: number
  materialId: string
  kind?: 'image' | 'video'
  start: number
  end: number
  sourceStart: number
  layout: 'cover' | 'pip'
  heading?: string
}

/** A detail of a picture, in fractions of its size. */
export interface FocusRect {
  x: number
  y: number
  width: number
  height: number
}

export interface StoryboardScene {
  id: string // keeps its place in the model's reply, so ids may have gaps
  type: string
  goal: string
  heading: string
  items: string[]
  itemStarts: number[]
  countsFrom?: number // the number of its first step, where others came before this scene
  start: number
  end: number
  semanticTimingVersion?: number // 1 when it follows what is spoken
  presenter: 'full' | 'circle'
  plain?: true // the composition draws it, no artwork: titles, sentences, and what artwork would spoil
  layout: string
  animation: string
  focus?: FocusRect
  materialId?: string
  sourceStart?: number
  kind?: 'image' | 'video'
}

export interface VisualAsset {
  kind: '图片' | '视频'
  name: string
  duration?: number
  description: string
  subject?: string // where on it the main thing is, in words
  width: number
  height: number
}

/** A card that a narration cue gives rise to by itself. */
export interface PlanGraphic {
  kind: 'numbers' | 'steps' | 'comparison' | 'chapter'
  text: string
  number: string // the figure with its unit; empty for the other kinds
  start: number
  end: number
  cueIndex: number
}

export interface SoundEffectEvent {
  id: string // its media id
  sourceId: string
  kind: 'title' | 'material' | 'emphasis' | 'text'
  cueTime: number // the moment that it marks
  start: number
  duration: number
  volume: number
}

/** The keys keep their order through every copy: the plan's revision is a digest of its JSON text. */
export interface RenderPlan {
  version: 1
  renderer: string
  rendererVersion: string
  style: 'clean' | 'title' | 'highlight' | 'product' | 'elements'
  title: string
  emphasis: EmphasisMark[]
  inserts: MaterialInsert[]
  cues: PlanCue[]
  duration: number
  visualElements?: VisualElementSelection
  visualAssets?: Record<string, VisualAsset>
  visualTheme?: VisualTheme
  graphics?: PlanGraphic[]
  storyboardVersion?: number
  subtitleVersion?: number
  subtitleCues?: SubtitleCue[]
  phrases?: string[] // what the subtitles say, with the places at which their lines may end
  scenes?: StoryboardScene[]
  generatedArtwork?: GeneratedArtwork
  generatedArtworkFallback?: ArtworkFallback
  soundEffects?: SoundEffectEvent[]
  subtitleEdited?: boolean
  editedAt?: number
  parentHash?: string
  sourceOffset?: number // in previews of an option: where the excerpt begins in the talk
  gallerySources?: string[]
}

export interface PlanningAttempt {
  startedAt: number
  state: 'submitted' | 'succeeded' | 'unknown'
  source?: string
}

export interface QualityCheck {
  id: string
  label: string
  status: 'pass' | 'warning' | 'fail' | 'manual'
  detail: string
}

export interface QualityReport {
  version: 1
  checkedAt: number
  status: 'pass' | 'warning' | 'fail'
  checks: QualityCheck[]
  automaticOnly: true
  [field: string]: unknown
}
