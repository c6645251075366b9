import { captionStyle, fromCues, layout } from '../../../shared/video/subtitle-track.ts'
import type { SubtitleCue, SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import type { CompositionPlan } from './composition-plan.ts'
import type { Block } from './document.ts'
import { type Content, element } from './markup.ts'
import { flowing } from './typography.ts'

/** The subtitles that are burned in: none where the page draws them. */
export const displayCues = (plan: CompositionPlan): SubtitleCue[] =>
  plan.omitSubtitles ? [] : (plan.subtitleCues ?? fromCues(plan.cues))

/** The place belongs to the outer element and the motion to the inner one, so that neither disturbs the other. */
export function captionBlock(
  cue: SubtitleCue,
  n: number,
  { width, height, preset }: { width: number; height: number; preset?: SubtitlePreset },
  content: Content = flowing(cue.text),
): Block {
  const box = layout(cue, width, height, preset)
  return {
    id: `caption-${n}`,
    kind: 'caption',
    track: 4,
    start: cue.start,
    end: cue.end,
    style: {
      left: `${box.x}%`,
      top: `${box.y}%`,
      width: `${box.width}%`,
      fontSize: box.fontSize,
      ...captionStyle(cue, preset, width, height),
    },
    content: element('span', { id: `caption-content-${n}`, class: 'caption-content' }, content),
  }
}

export const CAPTION_CSS = `
.caption{position:absolute;transform:translate(-50%,-50%);text-align:center;line-height:1.4;paint-order:stroke fill;text-wrap:balance;z-index:5}
.caption-content{display:inline-block;max-width:100%;transform-origin:50% 100%}`
