import { drawnSubtitles } from '../../../shared/video/large-texts.ts'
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

/** Subtitles have no marks, but a question that stands large wants its own. */
export function withEnds(plan: RenderPlan): Cue[] {
  const cues = drawnSubtitles(plan)
  const marks = sentenceMarks(cues, plan.cues.map(({ text }) => text).join(''))
  return cues.map((cue, i) => ({
    ...cue,
    text: /[？?]/.test(marks[i]!) ? `${cue.text}？` : cue.text,
    ends: !!marks[i],
  }))
}
