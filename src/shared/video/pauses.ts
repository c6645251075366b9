import { inMilliseconds } from '../seconds.ts'
import { PAUSE, TURN, withoutTurns } from './line-breaks.ts'
import { cleanText, glyphs, LEADS, lettersOf } from './subtitle-text.ts'
import type { SubtitleCue } from './subtitle-types.ts'

const MARK = /[，,、；;：:…—()（）]/
const NUMBERED = /^\d[.．] ?\p{Script=Han}/u // 3.关火
const bare = (text: string) => lettersOf(withoutTurns(text))

/** As a new plan has it: older ones say 2点3-2点5 for 2点3至2点5. */
const anew = (text: string) => cleanText(text.replace(/(?<=\d)点(?=\d)/g, '.'))

/** What a text still lacks of the signs before its next letter; it may turn between them. */
function missing(signs: string, text: string): string {
  const before = withoutTurns(text).trimEnd()
  let has = signs.length
  while (!before.endsWith(signs.slice(0, has))) has--
  return signs.slice(has)
}

/**
 * Subtitles have no marks. Where the script has one within them, they are drawn with a gap, at which their lines break
 * first; its decimals, which are read as 点, are drawn as figures, and figures and Latin words have what joins their parts.
 * What the user has written stays as it is.
 */
export function withPauses(cues: SubtitleCue[], spoken: readonly { text: string }[]): SubtitleCue[] {
  const pauses = new Set<number>() // by the letters before them, as are the next ones
  const points = new Set<number>()
  const joints = new Map<number, string>()
  let said = ''
  const raw = [...spoken.map(({ text }) => text).join('')]
  for (const [i, shown] of glyphs(raw.join('')).entries()) {
    const char = raw[i]!
    if (shown === '点' && shown !== char) points.add(said.length)
    const letter = bare(shown)
    if (shown.trim() && !letter) joints.set(said.length, (joints.get(said.length) ?? '') + shown)
    else if (NUMBERED.test(raw.slice(i - 1, i + 3).join(''))) pauses.add(said.length)
    else if (!letter && MARK.test(char) && !/^\d\d$/.test(raw[i - 1] + raw[i + 1]!)) pauses.add(said.length) // 1,299 is one figure
    said += letter
  }
  let from = 0
  return cues.map(cue => {
    const written = said.includes(bare(cue.text), from) ? cue.text : anew(cue.text)
    const letters = bare(written)
    const at = said.indexOf(letters, from)
    if (at < 0) return cue
    from = at + letters.length
    let text = ''
    let next = at
    let paused = at // the pause before the first letter is nobody's
    for (const char of written) {
      if (char === TURN) {
        if (!pauses.has(next)) text += char
        continue
      }
      const isLetter = !!bare(char)
      if ((isLetter || LEADS.test(char)) && next > paused && pauses.has(next)) {
        text = text.trimEnd() + PAUSE
        paused = next
      }
      if (isLetter && text) text += missing(joints.get(next) ?? '', text)
      text += isLetter && points.has(next) ? '.' : char
      next += Number(isLetter)
    }
    return { ...cue, text }
  })
}

/** Subtitles as somebody corrects them: with the figures that the film shows, 39.9 for 39点9. */
export function withFigures(cues: SubtitleCue[], spoken: readonly { text: string }[]): SubtitleCue[] {
  const drawn = withPauses(cues, spoken)
  return cues.map((cue, i) => {
    const text = cue.text.replace(/\d+点\d+/g, read => {
      const figure = read.replace('点', '.')
      return drawn[i]!.text.includes(figure) ? figure : read
    })
    return { ...cue, text }
  })
}

export type Clause = Pick<SubtitleCue, 'text' | 'start' | 'end'>

/** What a subtitle says between its pauses, each part while it is spoken. */
export function clausesOf({ text, start, end }: Clause): Clause[] {
  const parts = text.split(PAUSE)
  const letter = (end - start) / withoutTurns(parts.join('')).length
  let from = start
  return parts.map(text => {
    const start = from
    from = inMilliseconds(start + withoutTurns(text).length * letter)
    return { text, start, end: from }
  })
}

/** Is most of a clause said in that time? */
export function isSaidWithin(clause: Clause, { start, end }: Pick<Clause, 'start' | 'end'>): boolean {
  const middle = (clause.start + clause.end) / 2
  return start <= middle && middle < end
}
