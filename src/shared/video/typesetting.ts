// How large type is and where its lines break, for any text and without measuring in a browser.

const segmenter = new Intl.Segmenter('zh-CN', { granularity: 'word' })

const LEANS_BACK = /^[的地得了着过们吗呢吧啊]$/
const LEANS_FORWARD = /^[一二两三四五六七八九十几每第不没很太最全都]$/
const BEFORE_VERBS = /^[不别就再先才只也还]+$/
const UNFINISHED = /[不没把被]$/ // 讲不, 就没: what they are about follows
const BEFORE_FIGURES = /^[早晚多少满约近]$/ // 早十分钟
const COMPLEMENT = /^[不得][着了到起住动清完出上下掉开懂见]/ // 睡不着, 听得懂: one with its verb
const OPENS = /^[“‘「『（《【([¥￥$€£#@]+$/
const FIGURE = /[\d一二三四五六七八九十百千万][米块元斤度点]?$/
const MORE_FIGURE = /^[\d一二三四五六七八九十百千万半米块元斤度点%℃]/
const UNIT = /^[周天年月日个次步号张杯件分秒时种条颗粒层楼岁倍句把本页章]/
const COUNTED = /^[一二两三四五六七八九十几每这那半]\p{Script=Han}$/u // 一句, 两杯: what is counted follows
const KNOWN = /([一二两三四五几这那每半]句话|到手)/ // the dictionary takes its end for the start of the next word
const ENDLESS = 28 // characters of one word

function belongTogether(before: string, next: string): boolean {
  const last = before.trimEnd()
  return (
    LEANS_BACK.test(next) ||
    LEANS_FORWARD.test(last) ||
    BEFORE_VERBS.test(last) ||
    UNFINISHED.test(last) ||
    COMPLEMENT.test(next) ||
    (BEFORE_FIGURES.test(last) && MORE_FIGURE.test(next)) ||
    OPENS.test(last) ||
    last.at(-1) === next[0] ||
    (FIGURE.test(last) && MORE_FIGURE.test(next)) ||
    (/\d$/.test(last) && next.length === 1 && UNIT.test(next)) ||
    (COUNTED.test(last) && next.length === 1 && !BEFORE_VERBS.test(next)) ||
    (last.length === 1 && next.length === 1) // mostly a word that the dictionary doesn't know
  )
}

/** The words of a text with the marks, particles and numerals that belong to them; only endless ones are cut. */
export function wordsOf(text: string): string[] {
  const words: string[] = []
  for (const { segment, isWordLike } of text.split(KNOWN).flatMap(part => [...segmenter.segment(part)])) {
    const last = words.at(-1)
    const joins = last !== undefined && (isWordLike ? belongTogether(last, segment) : !OPENS.test(segment))
    if (joins) words.push(words.pop() + segment)
    else if (segment.length > ENDLESS) words.push(...segment.match(/.{1,12}/gsu)!)
    else words.push(segment)
  }
  // A character by itself at the end belongs to what stands before it.
  if (words.length > 1 && /^\p{Script=Han}\p{P}*$/u.test(words.at(-1)!)) words.push(words.splice(-2).join(''))
  return words
}

/** The width of a text in type sizes. */
export const widthOf = (text: string): number =>
  [...text].reduce((sum, char) => {
    if (/[%@MWmw]/.test(char)) return sum + 0.95
    if (/[A-Z]/.test(char)) return sum + 0.68
    if (/[ilI.,:;'|!]/.test(char)) return sum + 0.34
    if (/[!-~]/.test(char)) return sum + 0.61
    if (/\s/.test(char)) return sum + 0.26
    return sum + (/\p{Extended_Pictographic}/u.test(char) ? 1.3 : 1)
  }, 0)

export const LINE_HEIGHT = 1.18
const MOST_LINES = 8

export interface Line {
  text: string
  size: number
  loud: boolean // one of them is
}

/**
 * The lines of a text, each as wide as its place, none larger than `most`. Of one to eight lines those are taken that
 * cover the most of the place. The largest line is the loud one, of equal ones the last.
 */
export function poster(text: string, width: number, height: number, most: number): Line[] {
  const words = wordsOf(text.trim())
  let best = { worth: 0, lines: [] as string[], sizes: [] as number[] }
  for (let count = 1; count <= Math.min(MOST_LINES, words.length); count++) {
    const lines = breakInto(words, count, 0.5)
    const sizes = lines.map(line => Math.min(most, width / widthOf(line)))
    const fit = Math.min(1, height / sizes.reduce((sum, size) => sum + size * LINE_HEIGHT, 0))
    const covered = lines.reduce((sum, line, i) => sum + widthOf(line) * (sizes[i]! * fit) ** 2, 0)
    const evenness = Math.min(...sizes) / Math.max(...sizes)
    const legible = Math.min(1, (5 * fit * Math.min(...sizes)) / most)
    const worth = covered * (0.7 + 0.3 * evenness) * legible ** 2
    if (worth > 1.04 * best.worth) best = { worth, lines, sizes: sizes.map(size => size * fit) }
  }
  const { lines, sizes } = best
  const loud = sizes.findLastIndex(size => size > 0.99 * Math.max(...sizes))
  return lines.map((line, i) => ({ text: line, size: sizes[i]!, loud: i === loud }))
}

/** As few lines as hold a text where each has room for so many type sizes; they are about equally long. */
export function evenLines(text: string, perLine: number): string[] {
  const words = wordsOf(text.trim())
  for (let count = 1; count < words.length; count++) {
    const lines = breakInto(words, count, 0)
    if (lines.every(line => widthOf(line) <= perLine)) return lines
  }
  return words.map(word => word.trim())
}

const withoutLastMark = (line: string): string => line.trim().replace(/[，、；：。,;:]+$/, '')

/** With a slope later lines get fewer words and so larger type, because what is new comes last. */
function breakInto(words: string[], count: number, slope: number): string[] {
  const average = widthOf(words.join('')) / count
  const lineOf = (from: number, to: number) => withoutLastMark(words.slice(from, to).join(''))
  const cost = (from: number, to: number, nth: number) => {
    const wanted = average * (1 + (slope * ((count + 1) / 2 - nth)) / count)
    const apart = breakCost(words[to - 1]!, words[to]) * Math.min(1, 5 / average) // in long lines a break hurts less
    const width = widthOf(lineOf(from, to))
    const alone = width < 1.5 && average > 2 ? 1 : 0 // a character by itself looks forgotten
    return ((width - wanted) / wanted) ** 2 + apart + alone
  }
  // ways[to]: the cheapest way to set the first `to` words in as many lines as there have been rounds.
  let ways: ({ cost: number; ends: number[] } | undefined)[] = [{ cost: 0, ends: [] }]
  for (let nth = 1; nth <= count; nth++) {
    const next: typeof ways = []
    for (let to = nth; to <= words.length; to++)
      for (let from = nth - 1; from < to; from++) {
        const before = ways[from]
        if (!before) continue
        const total = before.cost + cost(from, to, nth)
        if (!(next[to]! && next[to]!.cost <= total)) next[to] = { cost: total, ends: [...before.ends, to] }
      }
    ways = next
  }
  const { ends } = ways[words.length]!
  return ends.map((to, i) => lineOf(ends[i - 1] ?? 0, to))
}

/** A line breaks first after a mark and between two scripts, last within a Latin name. */
function breakCost(last: string, next?: string): number {
  if (!next || /[，、；：。！？,;:!?]\s*$/.test(last)) return 0
  const latin = [/[!-~]\s*$/.test(last), /^[!-~]/.test(next)]
  if (latin[0] && latin[1]) return 1.2
  return latin[0] || latin[1] ? 0 : 0.8
}

const plain = (text: string) => text.replace(/[\p{P}\p{S}\s\d零一二两三四五六七八九十百千万度]/gu, '')

/** Does a large text of the moment say what a subtitle says? Then nobody needs to read it twice. */
export function saysTheSame(text: string, subtitle: string): boolean {
  const [said, letters] = [plain(text), [...plain(subtitle)]]
  let from = 0
  const found = letters.filter(char => {
    const at = said.indexOf(char, from)
    if (at >= 0) from = at + 1
    return at >= 0
  })
  return letters.length > 1 && found.length >= 0.75 * letters.length
}
