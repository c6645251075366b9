import type { RenderPlan } from '../../shared/video/render-plan.ts'
import type { SubtitleCue, SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'

// Subtitles that are not in the picture are drawn over it.

let drawing: typeof import('./subtitle-drawing.ts') | undefined

/** Until this has come, no subtitle shows. */
export async function subtitleDrawing() {
  drawing ??= await import('./subtitle-drawing.ts')
  return drawing
}

/** Shows one subtitle over a video as it will be in the finished picture, or none. */
export function paintSubtitle(
  element: HTMLElement,
  cue: SubtitleCue | undefined,
  frame: HTMLElement,
  preset?: SubtitlePreset & Partial<SubtitleStyle>,
): void {
  element.hidden = !cue || !drawing
  if (!cue || !drawing) return
  const { lines, place, style } = drawing.captionOf(cue, preset, frame.clientWidth, frame.clientHeight)
  const rules = Object.entries({ ...place, ...style }).map(([name, value]) => `${name}:${value}`)
  element.style.cssText = rules.join(';')
  element.textContent = lines.join('\n')
}

const shown = new WeakMap<RenderPlan, SubtitleCue[]>()

/** The subtitles that a finished video doesn't already say in large; a plan never changes here. */
export function shownIn(plan?: RenderPlan): SubtitleCue[] {
  if (!plan || !drawing) return []
  if (!shown.has(plan)) shown.set(plan, drawing.shownSubtitles(plan))
  return shown.get(plan)!
}

export const cueAt = (cues: SubtitleCue[] = [], time = 0) => cues.find(({ start, end }) => start <= time && time < end)
