import { sayNumber } from '../narration/spoken-numbers.ts'
import { amountsOf, kindOf, wordsOf } from './dictionary.ts'
import { PAUSE, type Piece, piecesOf, TURN, withoutTurns } from './line-breaks.ts'

// How large type is and where its lines break, for any text and without measuring in a browser.

function widthOfChar(char: string): number {
  if (/[%@MWmw]/.test(char)) return 1
  if (/[A-Z]/.test(char)) return 0.74
  if (/[ilI.,:;'|!]/.test(char)) return 0.4
  if (/[!-~]/.test(char)) return 0.61
  if (char === PAUSE) return 0.5
  if (char === JOINT) return 0.25
  if (char === TURN) return 0
  if (/\s/.test(char)) return 0.26
  return /\p{Extended_Pictographic}/u.test(char) ? 1.3 : 1
}

const known = new Map<string, number>()

/** The width of a text in type sizes. */
export function widthOf(text: string): number {
  let sum = 0
  for (const char of text) {
    let width = known.get(char)
    if (width === undefined) known.set(char, (width = widthOfChar(char)))
    sum += width
  }
  return OPENING_MARK.test(text) ? sum - 0.5 : sum
}

/** Half as wide at the beginning of a line. */
export const OPENING_MARK = /^[“‘《〈「『（【]/

export const LINE_HEIGHT = 1.18

export interface Line {
  text: string
  size: number
  loud: boolean // the last one is, and what must be read with it
}

/**
 * The lines of a text, each as wide as its place, none larger than `most`. Of one to eight lines those are taken that
 * cover the most of the place and tear the least. What is new comes last: no line is larger than the last, the loud one.
 */
export function poster(text: string, width: number, height: number, most: number): Line[] {
  const care = widthOf(text) > SHORT ? USUAL : height > NARROW * width ? { ...SHORT_TEXT, most: 3 } : SHORT_TEXT
  const runs = runsOf(text, care, true)
  const { pieces } = runs
  let best = { worth: 0, lines: [] as string[], sizes: [] as number[], loudFrom: 0 }
  const counts = Array.from({ length: Math.min(care.most, pieces.length) }, (_, i) => i + 1)
  for (const [count, way] of counts.flatMap(count => WAYS.map(way => [count, way] as const))) {
    const { lines, torn, loudFrom } = breakInto(runs, count, way)
    const largest = Math.min(most, width / widthOf(lines.at(-1)!))
    const natural = lines.map(line => Math.min(largest, width / widthOf(line)))
    const sizes = natural.map(size => Math.min(size, MOST_APART * Math.min(...natural)))
    const fit = Math.min(1, height / sizes.reduce((sum, size) => sum + size * LINE_HEIGHT, 0))
    const covered = lines.reduce((sum, line, i) => sum + widthOf(line) * (sizes[i]! * fit) ** 2, 0)
    const evenness = Math.min(...sizes) / Math.max(...sizes)
    const legible = Math.min(1, (2.2 * fit * Math.min(...sizes)) / most)
    const worth =
      covered *
      (0.7 + 0.3 * evenness) *
      legible ** 2 *
      WHOLE ** (torn + awkward(lines) + STUBS * Math.max(0, count - 2))
    if (worth > 1.04 * best.worth) best = { worth, lines, sizes: sizes.map(size => size * fit), loudFrom }
  }
  const { lines, sizes, loudFrom } = best
  return lines.map((line, i) => ({ text: line, size: sizes[i]!, loud: i >= loudFrom }))
}

/** How lines may differ in length, and how much a good place counts beside that. */
const WAYS: Way[] = [
  { slope: 0.5, care: 1 }, // 开机四分钟 怪谁
  { slope: -0.5, care: 1 }, // 相亲 别一上来问工资
  { slope: 0, care: 0.3 }, // 简历写完 还差一步
]
const EVEN: Way = { slope: 0, care: 1 }
const UGLY = 2 // what a break costs that nobody likes

/** Up to what price a text is broken, how much each point counts that is ugly, and into how many lines at most. */
interface Care {
  torn?: number
  ugly: number
  most: number // lines
}
const USUAL: Care = { ugly: 3, most: 8 }
const SHORT = 10
const SHORT_TEXT: Care = { torn: 3.2, ugly: 0.4, most: 2 } // 六十个 饺子: two lines fill a page that one leaves empty
const NARROW = 0.7 // so high a place has room for three: 做报表 三小时 变十分钟
const STUBS = 0.5 // what each line costs beyond the second
const PAST_A_MARK = 0.4 // what it costs a line to go on beyond one
const MOST_APART = 1.6 // times as large as the smallest line
const DENIED = 9 // what it costs to set what is denied larger than its denial
const WHOLE = 0.7 // what a text is worth for each point that its breaks cost

const WEAK = /^(?:那会儿|的?时候|[以之]后|的话|看看|试试|一下|就行|左右|而已)$/

/** What lines cost that go on beyond a mark, where a reader pauses, look forgotten above longer ones, or end in nothing. */
function awkward(lines: string[]): number {
  if (lines.length === 1) return 0
  const widths = lines.map(widthOf)
  const least = Math.max(1.5, Math.max(...widths) / 4)
  const isLost = (i: number) => widths[i]! < (i < lines.length - 1 ? least : 1.5)
  const isWeak = WEAK.test(lines.at(-1)!) ? 1 : 0 // and yet the loud one
  return lines.reduce((sum, line, i) => sum + (/[，；：。！？]./u.test(line) ? 1 : 0) + (isLost(i) ? 1 : 0), isWeak)
}

/** A text in so many lines, about equally long; it has fewer where that would tear a word. */
export function evenLines(text: string, count: number): string[] {
  const runs = runsOf(text, USUAL, false)
  return breakInto(runs, Math.min(count, runs.pieces.length), EVEN).lines
}

const withoutLastMark = (line: string): string => line.trim().replace(/[，、；：。,;:]+$/, '')

const ENDS_IN_MARK = /(?![%‰])\p{P}$/u // 立省50% ends in none
const JOINT = '\u2005'
const JOINED = 6 // characters
const GOES_ON = /^[的了就才都也还再又能会是]/ // 十一点半 就能睡着
const LEADS = /[是的地得在把被给跟和与就都也还又再很太不没从向对]$/ // 躲在 柱子后面: a gap would only part them

/** The best turn of a text on one line, at which a small gap tells its halves apart: 背面硬 能撑住. With marks it needs none. */
function jointOf(parts: Piece[]): number {
  const length = parts.reduce((sum, { text }) => sum + text.length, 0)
  if (length < JOINED || parts.slice(0, -1).some(({ text }) => ENDS_IN_MARK.test(text) || /\s$/.test(text))) return -1
  let best = { joint: -1, cost: Number.POSITIVE_INFINITY }
  let at = 0
  for (const [joint, { text, turns, cost }] of parts.slice(0, -1).entries()) {
    at += text.length
    const total = cost + Math.abs(at / length - 0.5)
    const rest = parts.slice(joint + 1).map(({ text }) => text)
    const isTied = at < 2 || LEADS.test(text) || GOES_ON.test(rest[0]!) || isObject(text, rest.join(''))
    if (turns && !isTied && total < best.cost) best = { joint, cost: total }
  }
  return best.joint
}

/** 坚持 两个礼拜, 倒进 水池, 一周 计划: what only names something belongs to the verb or the amount before it. */
function isObject(before: string, text: string): boolean {
  const leads = /[过着掉进到]$/.test(before) || /[vm]/.test(kindOf(wordsOf(before).at(-1)!))
  return leads && !wordsOf(text).some(word => kindOf(word) === 'v')
}

/** 流水420，到手多少: where a turn of a title parts two clauses, it is a pause, which is seen also where both share a line. */
export function clausesInTitle(title: string): string {
  const parts = title.split(TURN)
  const tells = parts.map(part => {
    const kinds = wordsOf(part).map(kindOf)
    const isAmount = kinds.length > 1 && kinds.at(-1) === 'm'
    return kinds.at(-1) !== 'd' && (kinds.includes('v') || isAmount)
  })
  return parts.reduce((before, part, i) => {
    const goesOn = ENDS_IN_MARK.test(before) || LEADS.test(before) || GOES_ON.test(part)
    const isParted = (tells[i - 1] && tells[i] && !goesOn) || before.at(-1) === part[0] // 没人用水，水表还在转
    return before + (isParted ? PAUSE : TURN) + part
  })
}

const FOUR = /^\p{Script=Han}{2}(?![的了着])\p{Script=Han}{2}$/u
const BETWEEN_HALVES = 0.5
const WITHIN_FOUR = 4.25
const BETTER = 1.2 // 说 真缺点

/** Four characters are read two by two: 晾干 再收 may stand below each other, though no longer text would break there. */
function inHalves(text: string): Piece[] {
  const pieces = piecesOf(text, WITHIN_FOUR)
  const whole = { ...pieces.at(-1)!, text }
  let at = 0
  const middle = pieces.find(piece => (at += piece.text.length) === 2)
  if (!middle || pieces.slice(0, -1).some(({ cost }) => cost < middle.cost - BETTER)) return [whole]
  return [
    { ...middle, text: text.slice(0, 2), cost: BETWEEN_HALVES },
    { ...whole, text: text.slice(2) },
  ]
}

/** A text's pieces, and every line that they can make. Each is measured once, though breaking asks for it many times. */
function runsOf(text: string, { torn, ugly }: Care, isLarge: boolean) {
  const pieces = FOUR.test(text) ? inHalves(text) : piecesOf(text.trim(), torn)
  const widths: number[] = []
  const lineOf = (from: number, to: number) => {
    const parts = pieces.slice(from, to)
    const joint = isLarge && parts.length === pieces.length ? jointOf(parts) : -1
    return withoutLastMark(parts.map(({ text }, i) => (i === joint ? text + JOINT : text)).join(''))
  }
  const widthBetween = (from: number, to: number) =>
    (widths[from * pieces.length + to - 1] ??= widthOf(lineOf(from, to)))
  const marks = [0] // in the pieces before each one
  for (const { text } of pieces) marks.push(marks.at(-1)! + Number(/[，；：。！？]\s*$/.test(text)))
  return { pieces, lineOf, widthBetween, marks, ugly }
}

interface Way {
  slope: number
  care: number
}

/** With a slope later lines get fewer words and so larger type, because what is new comes last. */
function breakInto(
  { pieces, lineOf, widthBetween, marks, ugly }: ReturnType<typeof runsOf>,
  count: number,
  { slope, care }: Way,
): { lines: string[]; torn: number; loudFrom: number } {
  const average = widthBetween(0, pieces.length) / count
  const cost = (from: number, to: number, nth: number) => {
    const wanted = average * (1 + (slope * ((count + 1) / 2 - nth)) / count)
    const apart = care * pieces[to - 1]!.cost * Math.min(1, 5 / average) // in long lines a break hurts less
    const width = widthBetween(from, to)
    const alone = width < 1.5 && average > 2 ? 1 : 0 // a character by itself looks forgotten
    const beyond = PAST_A_MARK * (marks[to - 1]! - marks[from]!)
    return ((width - wanted) / wanted) ** 2 + apart + alone + beyond
  }
  // ways[to]: the cheapest way to set the first `to` pieces in as many lines as there have been rounds.
  let ways: ({ cost: number; ends: number[] } | undefined)[] = [{ cost: 0, ends: [] }]
  for (let nth = 1; nth <= count; nth++) {
    const next: typeof ways = []
    for (let to = nth; to <= pieces.length; to++)
      for (let from = nth - 1; from < to; from++) {
        const before = ways[from]
        if (!before) continue
        const total = before.cost + cost(from, to, nth)
        if (!(next[to]! && next[to]!.cost <= total)) next[to] = { cost: total, ends: [...before.ends, to] }
      }
    ways = next
  }
  const { ends } = ways[pieces.length]!
  const lines = ends.map((to, i) => lineOf(ends[i - 1] ?? 0, to))
  // The shorter a line is, the larger it is set: a huge "再打" below "别回家以后" says the opposite.
  const shouted = (i: number) => (lines[i + 1] ? Math.max(0, 1 - widthOf(lines[i + 1]!) / widthOf(lines[i]!)) : 0)
  return {
    lines,
    torn: ends.reduce((sum, to, i) => {
      const { cost, denies } = pieces[to - 1]!
      return sum + Math.min(cost, UGLY) + ugly * Math.max(0, cost - UGLY) + (denies ? DENIED * shouted(i) : 0)
    }, 0),
    loudFrom: ends.findLastIndex((_, i) => !i || !pieces[ends[i - 1]! - 1]!.denies),
  }
}

const FIGURE = '[\\d零一二两三四五六七八九十百千万]'
const SPAN = new RegExp(`(?<=${FIGURE}.{0,2})[-–—~～至到](?=¥?${FIGURE})`, 'gu')

/** 9:00-10:30 is 9:00至10:30 as a subtitle, and 三点到五点 may be 3～5点. */
const alike = (text: string) =>
  withoutTurns(text)
    .replace(SPAN, '-')
    .replace(/(?<=\d),(?=\d{3})/g, '')

const plain = (text: string) => text.replace(/[\p{P}\p{S}\p{Cf}\s\d零一二两三四五六七八九十百千万度]/gu, '')

/** Does a large text of the moment say what a subtitle says? Then nobody needs to read it twice. */
export function saysTheSame(text: string, subtitle: string): boolean {
  const [large, small] = [alike(text), alike(subtitle)]
  if (large.includes(small)) return true
  const [said, letters] = [plain(large), [...plain(small)]]
  let from = 0
  const found = letters.filter(char => {
    const at = said.indexOf(char, from)
    if (at >= 0) from = at + 1
    return at >= 0
  })
  return letters.length > 1 && found.length >= 0.75 * letters.length && hasAmounts(large, small)
}

const NUMERALS = /[零一二三四五六七八九十百千万亿]+/g

/** Its figures, each as it is spoken. */
const figuresOf = (text: string): string[] =>
  text.split(/[^\p{L}\p{N}.%]/u).flatMap(part => inWords(part).replaceAll('两', '二').match(NUMERALS) ?? [])

/** 满100减20 doesn't tell 满200减50, nor 二手咖啡机 a price. */
export function hasAmounts(text: string, subtitle: string): boolean {
  const told = figuresOf(text)
  return amountsOf(subtitle)
    .flatMap(figuresOf)
    .every(figure => told.includes(figure))
}

/** Letters only, and figures as they are spoken. */
export const inWords = (text: string): string =>
  text
    .replace(/(\d+)(\.\d+)?(%)?/g, (all, whole: string, part = '', percent = '', at = 0) =>
      sayNumber(whole, part, !!percent, text.slice(at + all.length)).join(''),
    )
    .replace(/[\p{P}\p{S}\p{Cf}\s]/gu, '')

/** Does a title tell the most of what is said, its amounts in figures or in words? */
export function tellsMostOf(title: string, said: string): boolean {
  const [told, letters] = [inWords(title), [...inWords(said)]]
  return letters.filter(char => told.includes(char)).length > letters.length / 2
}
