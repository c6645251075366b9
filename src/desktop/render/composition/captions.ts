import { drawnSubtitles, shownSubtitles } from '../../../shared/video/large-texts.ts'
import { captionOf, layout } from '../../../shared/video/subtitle-track.ts'
import type { SubtitleCue, SubtitlePreset } from '../../../shared/video/subtitle-types.ts'

import { widthOf } from '../../../shared/video/typesetting.ts'
import type { CompositionPlan } from './composition-plan.ts'
import type { Block } from './document.ts'
import type { Foot } from './grid.ts'
import { type Content, element } from './markup.ts'

/** The subtitles that are burned in: none where the page draws them. */
export const displayCues = (plan: CompositionPlan): SubtitleCue[] => (plan.omitSubtitles ? [] : shownSubtitles(plan))

const LOW = 65 // percent: what stands higher is where the user wants it, whatever else is there

/** How far all subtitles at the foot of the picture reach up and to the right. */
export function subtitlesAtFoot(plan: CompositionPlan, { width, height, preset }: Frame): Foot {
  const cues = drawnSubtitles(plan).filter(({ y }) => y >= LOW)
  const ends = cues.map(cue => {
    const { x, y, fontSize, lines } = layout(cue, width, height, preset)
    return {
      top: (y / 100) * height - (0.7 * lines.length + 0.12) * fontSize,
      right: (x / 100) * width + (0.5 * Math.max(...lines.map(widthOf)) + 0.5) * fontSize,
    }
  })
  return {
    top: Math.min(0.86 * height, ...ends.map(({ top }) => top)),
    right: Math.max(0, ...ends.map(({ right }) => right)),
  }
}

interface Frame {
  width: number
  height: number
  preset?: SubtitlePreset
}

/** The place belongs to the outer element and the motion to the inner one, so that neither disturbs the other. */
export function captionBlock(
  cue: SubtitleCue,
  n: number,
  { width, height, preset }: Frame,
  write: (line: string) => Content = line => line,
): Block {
  const { lines, place, style } = captionOf(cue, preset, width, height)
  const written = lines.map((line, i): Content => [i ? element('br') : undefined, write(line)])
  const look = Object.entries(style).map(([name, value]) => `${name}:${value}`)
  return {
    id: `caption-${n}`,
    kind: 'caption',
    track: 4,
    start: cue.start,
    end: cue.end,
    style: place,
    content: element('span', { id: `caption-content-${n}`, class: 'caption-content', style: look.join(';') }, written),
  }
}

export const CAPTION_CSS = `
.caption{position:absolute;width:max-content;transform:translate(-50%,-50%);text-align:center;line-height:1.4;white-space:pre;paint-order:stroke fill;z-index:5}
.caption-content{display:inline-block;transform-origin:50% 100%}`
