import { PAUSE } from './line-breaks.ts'
import { withPauses } from './pauses.ts'
import type { RenderPlan } from './render-plan.ts'
import { cleanText } from './subtitle-text.ts'
import { fromCues } from './subtitle-track.ts'
import type { SubtitleCue } from './subtitle-types.ts'
import { saysTheSame } from './typesetting.ts'

// A subtitle stays away while a large text of the picture says the same.

interface LargeText {
  start: number
  end: number
  text: string
}

/** The large texts of a video and when they show. */
export function largeTexts(plan: RenderPlan): LargeText[] {
  const { title, duration, emphasis, graphics = [], scenes = [], inserts, cues } = plan
  // What is noted about a picture isn't written where there is no room for it.
  const items = scenes.flatMap(({ items, itemStarts, start, end, presenter, type, materialId }) =>
    (materialId ? [] : items).map((text, k) => {
      const at = itemStarts[k] ?? start
      const replaced = presenter === 'full' && type !== 'comparison' && type !== 'price'
      return { start: at - 0.6, end: replaced ? (itemStarts[k + 1] ?? end) : end, text }
    }),
  )
  return [
    ...(title ? [{ start: 0, end: Math.min(3, duration), text: title }] : []),
    ...emphasis.map(({ keyword, start, end }) => ({ start, end: Math.min(end, start + 3), text: keyword })),
    ...graphics.map(({ text, start, end }) => ({ start, end, text })),
    ...scenes.map(({ heading, start, end }) => ({ start, end, text: heading })),
    ...inserts.map(({ heading, cueIndex = -1, start, end }) => {
      const text = heading ?? emphasis.find(mark => mark.cueIndex === cueIndex)?.keyword ?? cues[cueIndex]?.text ?? ''
      return { start, end, text }
    }),
    ...items,
  ]
}

/** Seconds in which a sentence can be read. */
export const SENTENCE = 0.8

/** Beside a presenter who never fills the frame, everything that no scene covers is written large. */
export const sentencesAreLarge = ({ visualElements }: RenderPlan): boolean =>
  visualElements?.presenterMode === 'fixed' &&
  visualElements.presenter === 'circle' &&
  visualElements.information.includes('subtitles')

const letters = (text: string) => cleanText(text).replace(/[\p{P}\p{S}\s]/gu, '')

/** All subtitles of a video as they are drawn. */
export const drawnSubtitles = ({ subtitleCues, cues }: RenderPlan): SubtitleCue[] =>
  withPauses(subtitleCues ?? fromCues(cues), cues)

/** The subtitles that are shown: not what can be read large, but always what the user has written. */
export function shownSubtitles(plan: RenderPlan): SubtitleCue[] {
  const cues = drawnSubtitles(plan)
  const { visualElements } = plan
  if (!visualElements) return cues
  const spoken = letters(plan.cues.map(({ text }) => text).join(''))
  const large = largeTexts(plan)
  const allLarge = sentencesAreLarge(plan)
  const covered = [...(plan.scenes ?? []), ...plan.inserts, ...(plan.graphics ?? [])]
  return cues.filter(({ text, start, end }) => {
    const isAlone = !covered.some(scene => scene.start < end && scene.end > start)
    if (allLarge && isAlone && end - start >= SENTENCE) return false
    if (!spoken.includes(letters(text))) return true
    return !clausesOf({ text, start, end }).every(clause =>
      large.some(({ start, end, text }) => start <= clause.at && clause.at < end && saysTheSame(text, clause.text)),
    )
  })
}

/** The parts of a subtitle, each with the moment in the middle of it. What only counts them says nothing. */
function clausesOf({ text, start, end }: LargeText): { text: string; at: number }[] {
  const parts = text.split(PAUSE)
  let before = 0
  const clauses = parts.map(part => {
    const at = start + ((end - start) * (before + part.length / 2)) / (text.length - parts.length + 1)
    before += part.length
    return { text: part, at }
  })
  const telling = clauses.filter(({ text }) => !/^第?.$/.test(text))
  return telling.length ? telling : clauses
}
