import { inMilliseconds } from '../seconds.ts'
import { PAUSE, TURN, withoutTurns } from './line-breaks.ts'
import { glyphs, lettersOf } from './subtitle-text.ts'
import type { SubtitleCue } from './subtitle-types.ts'

const MARK = /[，,、；;：:…—()（）]/
const CLOSES = /[\p{Pe}\p{Pf}。！？!?，,、；;：:…—]/u // marks that a user has written: the gap comes behind them
const NUMBERED = /^\d[.．] ?\p{Script=Han}/u // 3.关火
const bare = (text: string) => lettersOf(withoutTurns(text))

/**
 * Subtitles have no marks. Where the script has one within them, they are drawn with a gap, at which their lines break
 * first; its decimals, which are read as 点, are drawn as figures. What the user has written stays as it is.
 */
export function withPauses(cues: SubtitleCue[], spoken: readonly { text: string }[]): SubtitleCue[] {
  const pauses = new Map<number, number>() // by the letters before them: how many signs come first, as in 省50%，¥99
  const points = new Set<number>()
  let said = ''
  let signs = 0
  const raw = [...spoken.map(({ text }) => text).join('')]
  for (const [i, shown] of glyphs(raw.join('')).entries()) {
    const char = raw[i]!
    if (shown === '点' && shown !== char) points.add(said.length)
    const letter = bare(shown)
    const isMark = !shown.trim() && MARK.test(char) && !/^\d\d$/.test(raw[i - 1] + raw[i + 1]!) // 1,299 is one figure
    if ((isMark || NUMBERED.test(raw.slice(i - 1, i + 3).join(''))) && !pauses.has(said.length))
      pauses.set(said.length, signs)
    said += letter
    signs = letter ? 0 : signs + Number(!!shown.trim())
  }
  let from = 0
  return cues.map(cue => {
    const letters = bare(cue.text)
    const at = said.indexOf(letters, from)
    if (at < 0) return cue
    from = at + letters.length
    let text = ''
    let next = at
    let signs = 0
    let paused = at // the pause before the first letter is nobody's
    for (const char of cue.text) {
      if (char === TURN) {
        if (!pauses.has(next)) text += char
        continue
      }
      const letter = bare(char)
      const isPause = letter ? pauses.has(next) : signs >= pauses.get(next)! && !CLOSES.test(char)
      if (char.trim() && next > paused && isPause) {
        text = text.trimEnd() + PAUSE
        paused = next
      }
      text += letter && points.has(next) ? '.' : char
      next += letter.length
      signs = letter ? 0 : signs + Number(!!char.trim())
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
