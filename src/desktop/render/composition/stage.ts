import type { VisualTheme } from '../../../shared/video/color-themes.ts'
import type { SubtitleCue, SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import type { VisualElementSelection } from '../../../shared/video/visual-elements.ts'
import type { CompositionPlan } from './composition-plan.ts'
import type { Size } from './geometry.ts'
import type { Grid } from './grid.ts'

/** What every part of a video is drawn from. */
export interface Stage {
  plan: CompositionPlan
  selection: VisualElementSelection
  theme: VisualTheme
  frame: Size
  unit: number // a hundredth of the shorter side
  grid: Grid
  pace: number // seconds of a move of the presenter; all other times follow it
  preset?: SubtitlePreset
  captions: SubtitleCue[]
}
