import { PAUSE, piecesOf, TURN } from '../../../shared/video/line-breaks.ts'
import { LEADS } from '../../../shared/video/subtitle-text.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import { widthOf } from '../../../shared/video/typesetting.ts'

// A language model knows where the lines of its texts may end. It writes a mark there, which nobody is shown.

const MARK = '|'
const COUNTS = new RegExp(`^(第[\\d一二三四五六七八九十]+[条步件点招批样关处]?)${TURN}`) // 第二 轮胎几岁了

/** A text of a reply, on one line and not too long. */
export function shortText(value: unknown): string {
  if (typeof value !== 'string') return ''
  let room = 60
  const parts = value.split(MARK).map(part => {
    const text = part.replace(/\s+/g, ' ').trim().slice(0, room)
    room -= text.length
    return text
  })
  return parts.filter(Boolean).join(TURN).replace(COUNTS, `$1${PAUSE}`)
}

const LONGEST_TITLE = 20 // as wide as so many Chinese characters

/** A title that is too long ends after a turn, or where a line may end if too little is left: never 现在59 for 现在5999元. */
export function shortTitle(value: string): string {
  const title = shortText(value)
  if (widthOf(title) <= LONGEST_TITLE) return title
  let short = ''
  let whole = '' // up to its last turn
  for (const { text, turns } of piecesOf(title)) {
    if (widthOf(short + text) > LONGEST_TITLE) break
    short += text
    if (!turns) continue
    whole = short
    short += TURN
  }
  return (widthOf(whole) < LONGEST_TITLE / 2 ? short : whole).trim()
}

/** Only what is spoken, the point of a decimal too, so that marks and spaces don't keep a phrase from being found. */
export const spoken = (text: unknown): string =>
  typeof text === 'string' ? text.replace(/(?<=\d)\.(?=\d)/g, '点').replace(/[\p{P}\p{S}\p{Cf}\s]/gu, '') : ''

/** What the subtitles say, with the turns that a reply has in the same words. */
export function phrasesOf(given: unknown, segments: Pick<SubtitleCue, 'text'>[]): string[] {
  const marked = Array.isArray(given) ? given : []
  return segments.map(({ text }, i) => {
    if (spoken(marked[i]) !== spoken(text)) return text
    let said = 0
    const turns = String(marked[i])
      .split(MARK)
      .map(part => (said += spoken(part).length))
    let at = 0
    let turned = 0
    return [...text]
      .map(char => {
        const turn = at > turned && (LEADS.test(char) || spoken(char)) && turns.includes(at) ? TURN : ''
        if (turn) turned = at
        at += spoken(char).length
        return turn + char
      })
      .join('')
  })
}
