import { inMilliseconds } from '../../../shared/seconds.ts'
import { drawnSubtitles, saysNothing } from '../../../shared/video/large-texts.ts'
import { PAUSE } from '../../../shared/video/line-breaks.ts'
import { READ } from '../../../shared/video/message.ts'
import { type Clause, clausesOf } from '../../../shared/video/pauses.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import { saysTheSame } from '../../../shared/video/typesetting.ts'
import { selectedVisualOptions } from '../../../shared/video/visual-elements.ts'
import { CLOSING, lastsUntil } from '../composition/scene-plot.ts'

// What is large in the picture where the storyboard has no scene for long: the title, or the sentence that is said.

const TITLE = 3 // seconds
const LONG = 3
const OPENS = 2 // so long the title stands before a scene that would come at once

export function withoutGaps(plan: RenderPlan): StoryboardScene[] {
  const { title, duration, scenes: planned = [], visualElements } = plan
  const fills = selectedVisualOptions(visualElements!, 'presenter').includes('full')
  if (!fills && saysTheSame(planned[0]!.heading, title)) return planned
  const scenes = planned.map((one, i) => (i || !title ? one : afterTitle(one)))
  const [first, last] = [scenes[0]!, scenes.at(-1)!]
  const opening = scene('scene-title', 'statement', title, 0, Math.min(TITLE, first.start))
  // Beside a presenter who never fills the frame, the composition writes what is said.
  if (!fills) return [...opening.map(one => ({ ...one, presenter: 'circle' as const })), ...scenes]
  const ending = duration - last.end < CLOSING ? duration : inMilliseconds(Math.max(last.end + 0.5, duration - CLOSING))
  const titled = [...opening, ...scenes, ...scene('scene-ending', 'statement', title, ending, duration)]
  const says = visualElements!.information.includes('subtitles')
  return titled
    .flatMap((one, i) => [one, ...(says ? sentences(plan, one.end, titled[i + 1]?.start ?? duration) : [])])
    .map((one, i, all) => {
      const isShort = !i || one.materialId // the opening ends with its title, a picture when it has been seen
      return isShort ? one : { ...one, end: lastsUntil(one, all[i + 1]?.start, duration) }
    })
}

/** A video opens with its presenter and its title, also where the storyboard begins with something else. */
const afterTitle = (first: StoryboardScene): StoryboardScene =>
  first.presenter === 'circle' && first.start < OPENS && first.end - OPENS >= LONG ? { ...first, start: OPENS } : first

function scene(id: string, type: string, text: string, start: number, end: number): StoryboardScene[] {
  if (!text || end - start < READ) return []
  const says = { goal: text, heading: text, items: [text], itemStarts: [start] }
  const looks = { presenter: 'full', layout: 'center', animation: 'reveal' } as const
  return [{ id, type, ...says, ...looks, start, end, semanticTimingVersion: 1 }]
}

const sentences = (plan: RenderPlan, from: number, to: number): StoryboardScene[] =>
  to - from < LONG
    ? []
    : drawnSubtitles(plan).flatMap(cue =>
        cue.start < from || cue.end > to
          ? []
          : readable(cue).flatMap(({ text, start, end }, k) =>
              scene(`scene-${cue.id}${k ? `-${k}` : ''}`, 'presenter', text, start, end).map(said => ({
                ...said,
                plain: true,
              })),
            ),
      )

/** What a sentence says, clause by clause where each can be read, and without what only fills it. */
function readable(cue: SubtitleCue): Clause[] {
  const clauses = clausesOf(cue)
  if (clauses.every(({ start, end }) => end - start >= READ)) return clauses
  const telling = clauses.flatMap(({ text }) => (saysNothing(text) ? [] : [text]))
  return [{ ...cue, text: telling.join(PAUSE) }]
}
