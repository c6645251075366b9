import { UNIT_SIGNS } from './subtitle-text.ts'
import words from './words.json' with { type: 'json' }

// Where one Chinese word ends and the next begins. Browsers know that too, each a little differently, and few everyday
// words; lines have to break at the same places in the page and in the finished video.

const LONGEST = 6 // characters of a word
const RARE = 16.8 // what the rarest word costs, and one that nobody knows
const UNKNOWN = 18
const STEP = Math.log(3.5) // from one degree of commonness to the next

// A quantity is one word, however long: 三个, 两米五, 一个半月, 好几天, 头三个月, 80 多元, 2月5日, 三分之二, also 这种 and 每次.
const FIGURES = '[一二两三四五六七八九十百千万亿半几]'
const UNIT =
  '(?:流明|分钟|小时|厘米|毫米|平米|公里|公斤|毫升|毫安|千克|星期|礼拜|个月|块钱|日元(?![旦宵])|平方米?|点钟|刻钟|个半?小时|个半月|年级|分贝|号[线楼](?!上)|' +
  '[年月日号天周岁个次件条张把只台杯份块元斤克米秒分时点页章层楼家位名步招种遍口勺颗粒成倍度句本行笔排套盆箱桶瓶集季期寸圈趟顿盒串朵样根针茬折毛节' +
  '袋包碗片滴升两锅双副辆间座棵头匹首幅篇段场回声眼吨室厅所尺菜汤泡])'
const DIGITS = `(?<![A-Za-z\\d.])\\d+(?:[.,:：/–~～至-]\\d+)*[${UNIT_SIGNS}]?(?![A-Za-z\\d.])`
const NUMBER = `(?:${DIGITS}|${FIGURES}+)`
const MORE = `(?<=[块毛米点斤尺度年个])(?:半|[二三四五六七八九](?!${FIGURES}|${UNIT}))` // 两米|五
const DECIMALS = `(?<=\\d[块米])\\d\\d?(?![\\d.%百千万亿]|(?!包邮)${UNIT})` // 1米|65, 9块|9包邮, but not 10块|3斤
const MINUTES = `(?<=点)[二三四五]?十[一二三四五六七八九]?(?!${FIGURES}|${UNIT})` // 三点|二十
const AND_MORE = `(?:${MORE}|${MINUTES}|${DECIMALS})`
const QUANTITY = new RegExp(
  [
    `${FIGURES}+分之${FIGURES}+`,
    `(?:[第头近每]|好(?=几))?${NUMBER}[多来]? ?${UNIT}(?:${NUMBER}[日号分]|${AND_MORE})?`,
    `[这那哪每某]${UNIT}`,
    `第?${NUMBER}`,
  ].join('|'),
  'uy',
)
const COUNTED = 9 // what it costs

/** Where the quantity ends that begins here. */
function quantityEnd(run: string, from: number): number {
  QUANTITY.lastIndex = from
  return QUANTITY.test(run) ? QUANTITY.lastIndex : from
}

/** By their first character: what follows it in each word, how common that is, and of what kind. Read when asked for. */
let known: Map<string, string> | undefined
const wordsWith = (first: string) =>
  (known ??= new Map(words.split('\n').map(line => [line[0]!, line.slice(1)]))).get(first) ?? ''

/** Where in `others` it says how common a word is; -1 for what is no word. */
function placeOf(rest: string, others: string): number {
  if (!rest) return others[0]! <= '9' ? 0 : -1
  for (let at = others.indexOf(rest); at >= 0; at = others.indexOf(rest, at + 1)) {
    const end = at + rest.length
    if (others[end]! <= '9' && (!at || others[at - 1]! <= 'z')) return end
  }
  return -1
}

/** What is said twice: 能不能, 量一量, 薄薄, 了不了解. */
const twice = (word: string): string | undefined =>
  /^([^你我他她它])[不没一了]?\1$/u.test(word) ? word[0] : /^(.)[不没]\1.$/u.test(word) ? word.slice(2) : undefined

/** The less common a word is, the more it costs; what is no word has no price. */
function costOf(word: string): number | undefined {
  const others = wordsWith(word[0]!)
  const place = placeOf(word.slice(1), others)
  if (place >= 0) return RARE - Number(others[place]) * STEP
  if (word.length === 1) return UNKNOWN
  const said = twice(word)
  return said && costOf(said) !== undefined ? COUNTED : undefined
}

/** v: done, a: a quality, t: a time, m: a quantity, d: promises more, as 怎么, 别 or 把 do. All else names a thing. */
export type Kind = 'v' | 'a' | 't' | 'm' | 'd' | ''

export function kindOf(word: string): Kind {
  const others = wordsWith(word[0] ?? '')
  const kind = others[placeOf(word.slice(1), others) + 1] ?? ''
  if (kind !== 'd' && quantityEnd(word, 0) === word.length) return 'm'
  if (/[vatd]/.test(kind)) return kind as Kind
  const said = twice(word)
  return said ? kindOf(said) : ''
}

/** A run of Chinese characters and figures, cut into the words that are most likely. */
function cut(run: string): string[] {
  const ways = [{ cost: 0, from: 0 }]
  const reach = (from: number, to: number, price = Number.POSITIVE_INFINITY) => {
    const cost = ways[from]!.cost + price
    if (!(ways[to]! && ways[to]!.cost <= cost)) ways[to] = { cost, from }
  }
  for (let from = 0; from < run.length; from++) {
    for (let to = from + 1; to <= Math.min(run.length, from + LONGEST); to++)
      reach(from, to, costOf(run.slice(from, to)))
    const end = quantityEnd(run, from)
    if (end > from) reach(from, end, COUNTED)
  }
  const found: string[] = []
  for (let to = run.length; to > 0; to = ways[to]!.from) found.unshift(run.slice(ways[to]!.from, to))
  return found
}

const others = new Intl.Segmenter('zh-CN', { granularity: 'word' }) // names, figures and marks have no secrets

/** What the dictionary cuts: Chinese characters, and the figures that may count something. */
const HAN = `(?:\\p{Script=Han}|${DIGITS}(?: (?=[多来]? ?${UNIT}))?)`
const HAN_OR_OTHERS = new RegExp(`(${HAN}+)|(?:(?!${HAN}).)+`, 'gsu')

/** A text's words, marks and gaps, in their order. */
export const wordsOf = (text: string): string[] =>
  [...text.matchAll(HAN_OR_OTHERS)].flatMap(([part, han]) =>
    han ? cut(han) : [...others.segment(part)].map(({ segment }) => segment),
  )

/** The amounts that a text tells: 八万, 十四岁. 一次, 第三个 and 每天 are none. */
export const amountsOf = (text: string): string[] =>
  wordsOf(text).filter(
    word => kindOf(word) === 'm' && /[\d二两三四五六七八九十百千万]/.test(word) && !/^[第这那每某哪几]/.test(word),
  )

export const namesAmount = (text: string): boolean => amountsOf(text).length > 0
