import { shownSubtitles } from '../../shared/video/large-texts.ts'
import type { RenderPlan } from '../../shared/video/render-plan.ts'
import { captionOf as drawnCaption } from '../../shared/video/subtitle-track.ts'
import type { SubtitleCue, SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'

// Subtitles that are not in the picture are drawn over it.

/** Shows one subtitle over a video as it will be in the finished picture, or none. */
export function paintSubtitle(
  element: HTMLElement,
  cue: SubtitleCue | undefined,
  frame: HTMLElement,
  preset?: SubtitlePreset & Partial<SubtitleStyle>,
): void {
  element.hidden = !cue
  if (!cue) return
  const { lines, place, style } = drawnCaption(cue, preset, frame.clientWidth, frame.clientHeight)
  const rules = Object.entries({ ...place, ...style }).map(([name, value]) => `${name}:${value}`)
  element.style.cssText = rules.join(';')
  element.textContent = lines.join('\n')
}

const shown = new WeakMap<RenderPlan, SubtitleCue[]>()

/** The subtitles that a finished video doesn't already say in large; a plan never changes here. */
export function shownIn(plan?: RenderPlan): SubtitleCue[] {
  if (!plan) return []
  if (!shown.has(plan)) shown.set(plan, shownSubtitles(plan))
  return shown.get(plan)!
}

export const cueAt = (cues: SubtitleCue[] = [], time = 0) => cues.find(({ start, end }) => start <= time && time < end)
