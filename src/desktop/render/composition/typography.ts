import { type Content, element } from './markup.ts'

// Lines that break where a reader would pause, and how much room they take, close enough to choose a type size
// without a browser.

const segmenter = new Intl.Segmenter('zh-CN', { granularity: 'word' })

/** The words of a text, each with the marks that follow it. */
export const wordsOf = (text: string): string[] =>
  [...segmenter.segment(text)].reduce<string[]>((words, { segment, isWordLike }) => {
    if (isWordLike || !words.length) words.push(segment)
    else words.push(words.pop() + segment)
    return words
  }, [])

/** A text in the parts between which a line breaks first. */
const clausesOf = (text: string): string[] =>
  text.match(/[^，、；：。！？\s]+[，、；：。！？\s]*|[，、；：。！？\s]+/g) ?? []

/** Text whose lines break between words only. */
export const worded = (text: string): Content => wordsOf(text).flatMap(word => [element('wbr'), word])

/** The same with clauses that stay on one line where they fit. */
export function flowing(text: string): Content {
  const clauses = clausesOf(text).map(worded)
  return clauses.length > 1 ? clauses.map(words => element('span', { class: 'clause' }, words)) : clauses
}

export const css = `
.clause{display:inline-block;max-width:100%;white-space:pre-wrap}`

/** The width of a text in type sizes. */
export const textWidth = (text: string): number =>
  [...text.trimEnd()].reduce((sum, char) => {
    if (/[%@MWmw]/.test(char)) return sum + 0.93
    if (/[A-Z]/.test(char)) return sum + 0.72
    if (/[!-~]/.test(char)) return sum + 0.58
    if (/\s/.test(char)) return sum + 0.28
    return sum + (/\p{Extended_Pictographic}/u.test(char) ? 1.3 : 1)
  }, 0)

/** Lines over which pieces of these widths are spread; one that is longer than a line is broken. */
export function rowCount(widths: number[], perLine: number): number {
  let lines = 1
  let used = 0
  for (const width of widths) {
    if (used && used + width > perLine) {
      lines++
      used = 0
    }
    used += width
    while (used > perLine && perLine >= 1) {
      lines++
      used -= perLine
    }
  }
  return lines
}

/** Lines that a text takes where each holds so many type sizes, when in doubt one more. */
export function lineCount(text: string, room: number): number {
  const clauses = clausesOf(text)
  const perLine = 0.96 * room
  if (clauses.length === 1) return rowCount(wordsOf(text).map(textWidth), perLine)
  let lines = 0
  let used = perLine
  for (const clause of clauses) {
    const width = textWidth(clause)
    if (width > perLine) {
      // Too long for one line, it takes some of its own.
      lines += rowCount(wordsOf(clause).map(textWidth), perLine)
      used = perLine
    } else if (used + width > perLine) {
      lines++
      used = width
    } else used += width
  }
  return lines
}

/** The largest size from `most` down at which something fits; never below `least`. */
export function largestSize(most: number, least: number, fits: (size: number) => boolean): number {
  let size = most
  while (size > least && !fits(size)) size = Math.max(least, size * 0.97)
  return size
}
