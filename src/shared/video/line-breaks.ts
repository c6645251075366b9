import { segment } from './dictionary.ts'

// Where the lines of a text may end, and how good each place is. Chinese has no spaces: whoever breaks anywhere tears
// words, and whoever breaks between any two words leaves a "把" or a "第" alone at the end of a line.

/** A gap where a speaker pauses and no mark is written. */
export const PAUSE = '\u2002'

/** What stays together, and what it costs to end a line after it. */
export interface Piece {
  text: string
  cost: number
}

const NEVER = Number.POSITIVE_INFINITY
const FREE = 0
const USUAL = 0.8
const BETWEEN_SCRIPTS = 0.1
const IN_A_NAME = 1.2
const OF_A_COUNT = 1.2 // 两个 保鲜盒
const IN_A_PHRASE = 1.6 // 放 糖, 热 蒜油, 300 毫安
const AFTER_A_LEAD = 2.6 // 先 蹲下, 把 车

const CLOSES = /^(?:[\p{Pe}\p{Pf}\p{Po}%℃℉°…—～~-]|\s)+$/u
const OPENS = /[\p{Ps}\p{Pi}¥￥$€£#@]$/u
const MARKS = /[，、；：。！？,;:!?]$/
const LATIN_END = /[!-~]$/
const LATIN_START = /^[!-~]/

const PARTICLE = /^(?:[的地得了着过们吗呢吧啊呀嘛个]|的话|之.?)$/
const PLACE = /^(?:[里上下前后中外内时处]|时候)$/ // 合同上, 睡前
const ENDING = /^(?:[数率量性者员费价款钱卡店馆院厂站器机液剂盖板灯架柜箱]|人员)$/ // 公里数, 养老钱, 工作人员
const RESULT = /^[到起住掉完好成满开走进出会懂给]$/ // 讲到, 收完
const BECOMES = /^[干透烂熟碎断破匀]的?$/ // 快收 干的
const COMPLEMENT = /^[不得]([着了到起住动清完出上下掉开懂见]|回来|过来|起来)/ // 搬不动, 听得懂
const DEGREE = /^[不没未最很太更挺第各每]$/ // says nothing without what follows
const LEADS =
  /^(?:[先再就才也都还别把被让给从和跟对向往用要会能是有又比只但却而或像在离靠越等想该多少约满近超刚总]|已经|正在|一直|如果|因为|所以|但是|怎么|为什么|不计|不到|超过|接近)$/
const NUMERAL = /[\d一二两三四五六七八九十百千万亿半几多这那哪每]$/
const MORE_FIGURE = /^[\d一二两三四五六七八九十百千万亿半]/
const UNIT =
  /^(?:[年月日天周岁个次件条张把只台杯份块元斤克米秒分时点号页章层楼家位名步招种遍口勺颗粒成倍度句本字行笔排套盆箱桶瓶集季期米人寸圈趟顿盒串朵]|流明|分钟|小时|厘米|毫米|公里|公斤|毫升|千克|星期|个月|块钱|平米|平方|点钟|之[一二三四五六七八九十])/
const COUNTED = /^[一二两三四五六七八九十几每这那哪半]\p{Script=Han}$/u // 三件, 这次: of what?

const ADJECTIVE = /^[大小新旧好老热冷]$/
const PERSON = /^[你我他她它您]$/ // 你看, 我妈
const ASKED = /^(?:什么|谁|哪里|哪儿)$/ // 买 什么

/** The price of a line's end behind the nth word, with which a piece of so many characters ends. */
function costAfter(words: string[], n: number, length: number): number {
  const [last, next, after = ''] = words.slice(n, n + 3).map(word => word.trimEnd()) as [string, string, string?]
  if (words[n]!.endsWith(PAUSE)) return FREE
  if (CLOSES.test(next) || OPENS.test(last)) return NEVER
  const counts = last === '、' && NUMERAL.test(words[n - 1] ?? '') && MORE_FIGURE.test(next) // 第二、三 天
  if (MARKS.test(last)) return counts ? IN_A_PHRASE : FREE
  const latin = [LATIN_END.test(last), LATIN_START.test(next)]
  if (NUMERAL.test(last) && (UNIT.test(next) || MORE_FIGURE.test(next))) return NEVER
  if (latin[0] && latin[1]) return IN_A_NAME
  if (PARTICLE.test(next) || DEGREE.test(last)) return NEVER
  if (PLACE.test(next) || (last.length > 1 && ENDING.test(next))) return NEVER
  if (last.length === 1 && RESULT.test(next)) return NEVER
  if (COMPLEMENT.test(next + after) || BECOMES.test(next)) return NEVER
  if (last.at(-1) === next[0]) return NEVER // 说说, 看看
  const once = (one: string) => one === '一' || one === '了'
  if (once(next) && after[0] === last.at(-1)) return NEVER // 量 一 量
  if (once(last.slice(-1)) && next[0] === (last.at(-2) ?? words[n - 1]?.at(-1))) return NEVER
  if (PERSON.test(last) && next.length === 1 && !LEADS.test(next)) return NEVER
  const begins = LEADS.test(next)
  const describes = last === '的' || COUNTED.test(last) || ADJECTIVE.test(last)
  if (describes && next.length === 1 && !begins && !ADJECTIVE.test(next)) return NEVER // 三件 事, 大 箱
  if (LEADS.test(last) || (ADJECTIVE.test(last) && !begins)) return AFTER_A_LEAD
  if (/^[\d.,]+$/.test(last) && !begins) return IN_A_PHRASE
  if ((latin[0] || latin[1]) && length > 1) return BETWEEN_SCRIPTS
  const leans = length === 1 || last === '个' || (ASKED.test(next) && !after)
  if (leans && !begins) return IN_A_PHRASE
  return COUNTED.test(last) && !begins ? OF_A_COUNT : USUAL
}

const ENDLESS = 28 // characters of one word

/** A text in the pieces that no line may tear; only endless ones are cut. */
export function piecesOf(text: string): Piece[] {
  const words: string[] = []
  for (const word of segment(text))
    if (!word.trim() && words.length) words.push(words.pop() + word)
    else words.push(...(word.length > ENDLESS ? word.match(/.{1,12}/gsu)! : [word]))
  const pieces: Piece[] = []
  let open = ''
  for (const [n, word] of words.entries()) {
    open += word
    const cost = n + 1 < words.length ? costAfter(words, n, open.trim().length) : FREE
    if (cost === NEVER) continue
    pieces.push({ text: open, cost })
    open = ''
  }
  return pieces
}
