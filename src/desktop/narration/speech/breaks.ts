// Where a voice may stop: after a sentence, else after a clause, else within a list, and only then between two words.

const cutter = (marks: string) => {
  const pattern = new RegExp(`[^${marks}]+[${marks}]*|[${marks}]+`, 'g')
  return (text: string): string[] => text.match(pattern) ?? [text]
}

export const sentences = cutter('。！？!?\n')
export const clauses = cutter('，,。！？!?；;\n')
const phrases = cutter('、：:')

const segmenter = new Intl.Segmenter('zh-CN', { granularity: 'word' })

/** Words, each with the marks and spaces behind it. */
export function words(text: string): string[] {
  const found: string[] = []
  for (const { segment } of segmenter.segment(text)) {
    if (found.length && /^[\s\p{Pe}\p{Pf}\p{Po}%％℃]+$/u.test(segment)) found[found.length - 1] += segment
    else found.push(segment)
  }
  return found
}

/** What holds nothing to say, such as an empty paragraph, belongs to the part before it. */
export function saidParts(parts: string[]): string[] {
  const said: string[] = []
  for (const part of parts) {
    const before = said.at(-1)
    const isOnlyMarks = before !== undefined && !/[\p{L}\p{N}]/u.test(before)
    if (before !== undefined && (isOnlyMarks || !/[\p{L}\p{N}]/u.test(part))) said[said.length - 1] += part
    else said.push(part)
  }
  return said
}

const cuts = [sentences, clauses, phrases, words]

/** The largest parts of a text that are short enough. */
const parts = (text: string, isShort: (part: string) => boolean, [cut, ...finer] = cuts): string[] =>
  !cut || isShort(text) ? [text] : cut(text).flatMap(part => parts(part, isShort, finer))

interface Length {
  /** Parts are about so long, and all of one text nearly the same. */
  usual: number
  most: number
}

/** Divides a text where a speaker would pause; only a single word can be longer than the most. */
export function divide(text: string, lengthOf: (text: string) => number, { usual, most }: Length): string[] {
  const whole = lengthOf(text)
  if (whole <= most) return [text]
  const share = whole / Math.ceil(whole / usual)
  const divided: string[] = []
  let spent = 0
  for (const part of parts(text, part => lengthOf(part) <= usual)) {
    const length = lengthOf(part)
    const last = divided.at(-1)
    const joins = last && lengthOf(last + part) <= most && spent + length / 2 <= share * divided.length
    if (joins) divided[divided.length - 1] += part
    else divided.push(part)
    spent += length
  }
  return saidParts(divided)
}
