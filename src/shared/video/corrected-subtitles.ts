import type { Task } from '../tasks/task.ts'
import type { RenderPlan } from './render-plan.ts'
import type { SubtitleCue } from './subtitle-types.ts'

// Subtitles that the user has corrected belong to the talking video: they stay, whatever else of its package changes.

const timeOf = ({ subtitlesCorrectedAt = 0 }: Task<'render'>) => subtitlesCorrectedAt

/** The last corrections for a talking video, in whichever composition they were made. The newest task comes first. */
export function correctedSubtitles(tasks: Task[], mainId: string | undefined): SubtitleCue[] | undefined {
  const compositions = tasks
    .filter(task => task.operation === 'render')
    .filter(({ payload }) => payload.mainId === mainId && !payload.previewSeconds)
    .toSorted((one, other) => timeOf(other) - timeOf(one))
  return compositions.find(({ plan }) => plan?.subtitleEdited)?.plan?.subtitleCues
}

/** Does a plan show them? One that was made before any correction does, too. */
export const showsSubtitles = ({ subtitleCues }: RenderPlan, corrected: SubtitleCue[] | undefined): boolean =>
  !corrected || JSON.stringify(subtitleCues) === JSON.stringify(corrected)
