import type { Task } from '../tasks/task.ts'
import type { RenderPlan } from './render-plan.ts'
import type { SubtitleCue } from './subtitle-types.ts'

// Subtitles that the user has corrected belong to the talking video: they stay, whatever else of its package changes.

const timeOf = ({ subtitlesCorrectedAt = 0 }: Task<'render'>) => subtitlesCorrectedAt

/**
 * The last corrections for a talking video, in whichever composition they were made, as they look with a caption preset.
 * The newest task comes first.
 */
export function correctedSubtitles(
  tasks: Task[],
  mainId: string | undefined,
  subtitlePreset = 'none',
): SubtitleCue[] | undefined {
  const compositions = tasks
    .filter(task => task.operation === 'render')
    .filter(({ payload }) => payload.mainId === mainId && !payload.previewSeconds)
    .toSorted((one, other) => timeOf(other) - timeOf(one))
  const last = compositions.find(({ plan }) => plan?.subtitleEdited)
  const cues = last?.plan?.subtitleCues
  return cues && last.payload.subtitlePreset !== subtitlePreset ? withoutLook(cues) : cues
}

/** Another preset gives all subtitles another look; what stood out from the others still does. */
function withoutLook(cues: SubtitleCue[]): SubtitleCue[] {
  const styles = cues.map(({ style }) => JSON.stringify(style))
  const look = styles.find(style => styles.filter(one => one === style).length * 2 > styles.length)
  return cues.map(({ style, ...cue }, i) => (styles[i] === look ? cue : { style, ...cue }))
}

/** Does a plan show them? One that was made before any correction does, too. */
export const showsSubtitles = ({ subtitleCues }: RenderPlan, corrected: SubtitleCue[] | undefined): boolean =>
  !corrected || JSON.stringify(subtitleCues) === JSON.stringify(corrected)
