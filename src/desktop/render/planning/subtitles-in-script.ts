import { largeSentences } from '../../../shared/video/large-texts.ts'
import { PAUSE, withoutTurns } from '../../../shared/video/line-breaks.ts'
import { clausesOf } from '../../../shared/video/pauses.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { Span } from '../../../shared/video/storyboard-chunks.ts'
import { UNIT_SIGNS } from '../../../shared/video/subtitle-text.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'

// Subtitles have no marks, and read 9.9 as 9点9. The script says what there is, and with which mark a sentence ends.

/** The letters of a text, and where they stand. What is read for a sign before a figure isn't among them. */
function lettersOf(text: string): { letters: string; places: number[] } {
  const found = [...text.matchAll(/[\p{L}\p{N}。！？!?]/gu)]
  const own = found.filter(([letter], i) => !/[点至负正]/.test(letter) || !/[\d０-９]/.test(found[i + 1]?.[0] ?? ''))
  return {
    letters: own.map(([letter]) => letter).join(''),
    places: own.flatMap(({ 0: letter, index }) => [...letter.split('').keys()].map(k => index + k)),
  }
}

/** Where the letters of each subtitle end among those of the script; nothing for one that it doesn't hold. */
function endsIn(spoken: string, subtitles: readonly { text: string }[]): (number | undefined)[] {
  let from = 0
  return subtitles.map(({ text }) => {
    const { letters } = lettersOf(text)
    const at = spoken.indexOf(letters, from)
    if (at < 0) return undefined
    from = at + letters.length
    return from
  })
}

/** The mark with which each subtitle ends a sentence of the script; nothing within one. What the user wrote ends one. */
export function sentenceMarks(subtitles: readonly { text: string }[], script: string): string[] {
  const spoken = `${lettersOf(script).letters}。`
  return endsIn(spoken, subtitles).map(end => (end === undefined ? '。' : (/[。！？!?]/.exec(spoken[end]!)?.[0] ?? '')))
}

const ENDS = new RegExp(`^[+＋]*[\\p{Pe}\\p{Pf}\\s。！？!?，、；：,;:.…—${UNIT_SIGNS}]*`, 'u') // 10万+，|+5元换购

/** What the script says from the first subtitle of a span up to its last, with all marks and figures. */
export function scriptOf(subtitles: readonly { text: string }[], script: string, { first, end }: Span): string {
  const { letters, places } = lettersOf(script)
  const ends = endsIn(letters, subtitles)
  const [from, to] = [first, end].map(border => {
    const last = border ? ends[border - 1] : 0
    if (!last) return last
    const next = places[last - 1]! + 1
    return next + ENDS.exec(script.slice(next))![0].length
  })
  if (!script || from === undefined || to === undefined)
    return subtitles
      .slice(first, end)
      .map(({ text }) => text)
      .join('')
  return script.slice(from, to)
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
  const subtitles = largeSentences(plan)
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
