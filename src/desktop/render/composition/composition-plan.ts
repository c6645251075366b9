import type { Head } from '../../../shared/face/head.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { SubtitlePreset } from '../../../shared/video/subtitle-types.ts'

/** A plan as it is composed: with what only this one document needs. */
export interface CompositionPlan extends RenderPlan {
  omitSubtitles?: boolean // the page draws them over the video
  generatedAssets?: Record<string, string> // the pictures in its artwork, as data addresses
  artworkLayer?: boolean // scenes are drawn by a layer of their own
  artworkSceneIds?: string[] // only these are; all without it
}

export interface CompositionRequest {
  plan: CompositionPlan
  width: number
  height: number
  preset?: SubtitlePreset // no captions without one
  head?: Head // where the talk has the presenter's
  musicVolume?: number // up to 0.5
}
