import { drawnSubtitles } from '../../../shared/video/large-texts.ts'
import { PAUSE, withoutTurns } from '../../../shared/video/line-breaks.ts'
import { clausesOf } from '../../../shared/video/pauses.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'

// Subtitles have no marks. Where one ends its sentence, the script says with which.

const lettersOf = (text: string): string => text.replace(/[^\p{L}\p{N}。！？!?]/gu, '')

/** The mark with which each subtitle ends a sentence of the script; nothing within one. What the user wrote ends one. */
export function sentenceMarks(subtitles: readonly { text: string }[], script: string): string[] {
  const spoken = `${lettersOf(script)}。`
  let from = 0
  return subtitles.map(({ text }) => {
    const letters = lettersOf(text)
    const at = spoken.indexOf(letters, from)
    if (at < 0) return '。'
    from = at + letters.length
    return /[。！？!?]/.exec(spoken[from]!)?.[0] ?? ''
  })
}

/** A subtitle, and whether it ends its sentence. */
export type Cue = SubtitleCue & { ends: boolean }

/** 十二点半以后，真不一定有了: what tells when something is so stands with that. */
export const tellsWhen = (text: string): boolean => /(?:[以之][前后]|时候?|的话)$/.test(withoutTurns(text))

/**
 * What is said, for large type. Subtitles have no marks, but a question wants its own; and when something is so comes with
 * that, though the subtitle before ends with it.
 */
export function withEnds(plan: RenderPlan): Cue[] {
  const subtitles = drawnSubtitles(plan)
  const marks = sentenceMarks(subtitles, plan.cues.map(({ text }) => text).join(''))
  const cues: Cue[] = []
  for (const [i, { text, ...cue }] of subtitles.entries()) {
    const said = { ...cue, text: /[？?]/.test(marks[i]!) ? `${text}？` : text, ends: !!marks[i] }
    const before = cues.at(-1)
    const clauses = before && !before.ends ? clausesOf(before) : []
    const last = clauses.pop()
    if (clauses.length && tellsWhen(last!.text)) {
      Object.assign(before!, { text: clauses.map(({ text }) => text).join(PAUSE), end: last!.start })
      Object.assign(said, { text: last!.text + PAUSE + said.text, start: last!.start })
    }
    cues.push(said)
  }
  return cues
}
