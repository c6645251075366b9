import { type Kind, kindOf, wordsOf } from './dictionary.ts'

// Where the lines of a text may end, and how good each place is. Chinese has no spaces: whoever breaks anywhere tears
// words, and whoever breaks between any two words leaves a "把" or a "第" alone at the end of a line. Therefore:
// - Words, counts, dates, prices and short quotes stay whole (TOGETHER), and so does what the dictionary doesn't know.
// - Between other words it depends on what they do in the sentence (BETWEEN). A line likes to begin with a word that
//   promises something, as 先, 怎么 or 千万别 do, and never ends with one.
// - "放大米里" says the opposite of "千万别放大米里": a piece tells whether it denies the next one.

/** A gap where a speaker pauses and no mark is written. */
export const PAUSE = '\u2002'

/** What stays together, what it costs to end a line after it, and whether it denies what follows. */
export interface Piece {
  text: string
  cost: number
  denies: boolean
}

/** What a word does: names a thing, v: is done, a: describes, t: says when, m: counts, p: does it, d: promises more. */
type Role = Kind | 'm' | 'p'

/** What it costs to end a line between two words, by their roles. More than 2 is ugly, 5 is wrong. */
const BETWEEN: Record<Role, Record<Role, number>> = {
  '': { '': 1.6, v: 0.9, a: 0.9, t: 0.2, m: 0.6, p: 0.4, d: 0.2 },
  v: { '': 1.6, v: 1.4, a: 1.8, t: 0.3, m: 0.8, p: 0.4, d: 0.3 },
  a: { '': 3.5, v: 2.4, a: 1.5, t: 0.3, m: 0.9, p: 0.4, d: 0.4 },
  t: { '': 0.8, v: 1.3, a: 1.3, t: 1.5, m: 1.3, p: 0.4, d: 0.8 },
  m: { '': 1, v: 1.8, a: 1.8, t: 2, m: 1.5, p: 0.4, d: 0.2 },
  p: { '': 3, v: 3, a: 3, t: 3, m: 3, p: 0.4, d: 3 },
  d: { '': 5, v: 5, a: 5, t: 5, m: 5, p: 5, d: 5 },
}
const NEVER = Number.POSITIVE_INFINITY
const FREE = 0
const IN_A_NAME = 1.2 // Visual Studio
const IN_A_COUNT = 0.9 // 第二、三 天
const BEFORE_WORDS = 0.5 // 别只说 “剪短一点”
const BESIDE_A_PAUSE = 1 // where a subtitle has one
const AFTER_A_MOMENT = 0.2 // 更新后 打印机没了
const WHY = 2.5 // 为什么 真的别拔
const DENIED = 1.5 // 不会告诉你的 三件事

const FIGURE = '[\\d一二两三四五六七八九十百千万亿半几]'
const UNIT =
  '(?:[年月日天周岁个次件条张把只台杯份块元斤克米秒分时点号页章层楼家位名步招种遍口勺颗粒成倍度句本字行笔排套盆箱桶瓶集季期人寸圈趟顿盒串朵样根针茬折毛节]' +
  '|流明|分钟|小时|厘米|毫米|公里|公斤|毫升|毫安|千克|星期|个月|块钱|平米|平方|点钟|之[一二三四五六七八九十])'
const WAY = '(?:[上下进出回过起开]?[来去])' // 拿 出来
const WHAT = '(?:什么|啥|哪.|多少)'
const TITLE = '(?:先生|女士|小姐|太太|老师|教练|医生|大夫|护士|律师|师傅|阿姨|叔叔|大[爷妈叔姐哥]|经理|主任|老板)'
const THING = '(?:[数率性者员费价款钱店馆院厂站器机液剂板架柜箱票号线证险肌粉键人]|人员)' // behind a word

/** What no line may tear. The place is at |, with two words before it and two behind. */
const TOGETHER = new RegExp(
  [
    `(?:${FIGURE}|[这那哪每])\\|(?:${UNIT} |日[前后] |${FIGURE}(?![起样定般直旦切边向]))`, // 三|件, 3|日前, 这|三 个
    `${FIGURE} [年月块毛点]\\|${FIGURE}`, // 2 月|5 日, 4 块|5
    `${FIGURE} ?(?:\\|[多来] ?|[多来] ?\\|)${UNIT}`, // 80|多元, 100 多|块钱, 20|来 岁
    ` (?:第${FIGURE}+\\|. |[一二两三四五六七八九十几半每双]\\|)`, // 第一|问, 一|滴
    `个\\|(?:小时|月|星期|礼拜) `,
    ` 从 [^|]+\\|到 `,
    ` [前到]\\|${FIGURE}`, // 前|3秒, 从三成到|八成
    ` 好\\|几(?!乎)`, // 好|几天
    ` (?:每.|一[天周月年晚])\\|[\\d一两三几]`, // 每天|一遍
    ` .[上晨午]\\|${FIGURE}+ ?点`, // 晚上|8 点
    `(?:${FIGURE}.|${WHAT})\\|[都也] `, // 一个|都 不
    ` 一..?\\|[不没] ?[少差落剩漏] `, // 一分|不少, 一口|不 剩
    `\\|(?:[的地得了着过们吗呢吧啊呀嘛个儿么啦呗]|的话|之.?) `,
    `\\|(?:[里上下前后中外内时处边]|时候|[以之][上下内外前后]|左右) (?![不得])`, // 合同|上, 睡|前
    `..\\|${THING} `, // 养老|钱
    ` .\\|(?:[在到给成]|不[了着到起动住上下出进过开好完清懂得]) `, // 放|在, 看|不到
    `[^着]\\|[不得] (?:[着了到起住动清完出上下掉开懂见过进好直响熟透准]|${WAY}) `, // 搬|不 动, 按|不 响
    ` [不没未最很太更挺第各每越另]\\|`, // they say nothing without what follows
    `\\|(?:${WHAT}|[不没]) [？！，。]? $`, // 选|哪个, 保熟|不？
    `(?<!为)什么\\|..? `, // 什么|区别
    `(?<say>.)\\|[一了不没]? ?\\k<say>`, // 说|说, 量|一 量, 能|不 能
    `(?<again>.) ?[一了不没]\\|\\k<again>`,
    ` (?<and>[又越边]) [^|]+\\|\\k<and> `, // 又 圆|又 薄
    `一 [^|]\\|就 `, // 一 算|就 知道
    ` [^的了着过]\\|${TITLE} `, // 李|先生
  ].join('|'),
  'u',
)

const CLOSES = /^(?:[\p{Pe}\p{Pf}\p{Po}%℃℉°…—～~-]|\s)+$/u
const OPENS = /[\p{Ps}\p{Pi}¥￥$€£#@-]$/u
const SAYS = /[说问喊叫答写读]$/
const QUOTES = /^[“‘「『《]/
const MARKS = /[，、；：。！？,;:!?]$/
const LATIN = /^[!-~]+$/
const ONE_FIGURE = /\d [:：/–~～]\|\d/ // 10:|30, 1/|3, 10–|15
const GOES_ON = new RegExp(`${FIGURE} 、\\|${FIGURE}`)
const MOMENT = /^(?:[前后时内]|时候|[以之][前后])$/
const TENSE = /^[了着过]$/
const RESULT = new RegExp(
  `^(?:[到起住掉完好成满开走进出会懂给在着干透烂熟碎断破匀错死光清倒]|${WAY}|一[点下些]|一会儿?)$`,
)
/** What can't be done: 洗|不干净, 猜|不准. Not 跑|不如 走. */
const FAILS = /^不(?![要能会是用该敢想再如仅但论管然必光止久一])/

const SPOT = /^(?:[里外上下前后][面边头]|底下|旁边|中间)$/ // 床|底下
const PERSON = /^(?:[你我他她它您咱谁]们?|自己|大家|全家|别人|有人|没人|没有人)$/
const COUNT = new RegExp(`^(?:第?(?:${FIGURE}|[这那哪每])+${UNIT}?|[\\d.,]+|什么|啥|多.)$`)
const COUNT_BEFORE = new RegExp(`${FIGURE} ${UNIT}$`)
const IS_THING = new RegExp(`.. ${THING}$`)
const PREPOSITION = /^[把被给让用跟和从在对向]$/

function roleOf(word: string, n: number, words: string[]): Role {
  const [before = '', after = ''] = [words[n - 1], words[n + 1]]
  const kind = IS_THING.test(`${before} ${word}`) ? '' : kindOf(word)
  if (PERSON.test(word)) {
    const isAlone = before.length === 1 && /[vd]/.test(kindOf(before)) && !/[怕说想]/.test(before)
    if (word !== '自己' && (isAlone || /[给到跟]$/.test(before))) return 'a' // 骂你 怎么回, 借给别人 会坐牢
    return /[vd]/.test(kindOf(after)) ? 'p' : ''
  }
  if (kind !== 'd' && (COUNT.test(word) || COUNT_BEFORE.test(`${before} ${word}`))) return 'm'
  return !kind && PREPOSITION.test(before) ? 'a' : kind // 给猫 洗澡
}

/** The price of a line's end behind the nth word, with which a piece of so many characters ends. */
function costAfter(words: string[], roles: Role[], n: number, length: number): number {
  const [before = '', last = '', next = '', after = ''] = [words[n - 1], words[n], words[n + 1], words[n + 2]]
  const place = ` ${before} ${last}|${next} ${after} `
  if (CLOSES.test(next) || OPENS.test(last) || ONE_FIGURE.test(place)) return NEVER
  if (QUOTES.test(next) && SAYS.test(last)) return BEFORE_WORDS
  if (MARKS.test(last)) return GOES_ON.test(place) ? IN_A_COUNT : FREE
  if (LATIN.test(last) && LATIN.test(next)) return IN_A_NAME
  if (TOGETHER.test(place)) return NEVER
  if (MOMENT.test(last)) return AFTER_A_MOMENT
  if (/^(?:为什么|为啥|凭什么)$/.test(last)) return WHY
  const role = roles[TENSE.test(last) ? n - 1 : n] ?? ''
  if (QUOTES.test(next)) return length === 1 ? NEVER : BETWEEN[role][roles[n + 2] ?? ''] // 找到 “附近的人”
  const following = roles[n + 1]!
  if (role === 'v' ? RESULT.test(next) : SPOT.test(next)) return NEVER
  if (next.length === 1 && !/[dpm]/.test(following)) {
    // What the dictionary doesn't know falls into single characters. A short word needs another one beside it.
    const ends = !after || /^[的了着过吗呢吧，、；：。！？]$/.test(after) || (following !== 'v' && roles[n + 2] === 'd')
    if (ends || (last.length === 1 && (following !== 'v' || length === 1))) return NEVER
    if (following === 'a' ? roles[n + 2] : !following && role) return NEVER // 膝盖 疼, 两个 人
  }
  const forbids = following === 'd' && roles[n + 2] === 'v' // 不准 停车
  if (roles[n] === 'v' && last.length === 1 && FAILS.test(next) && !forbids) return NEVER
  if (last === '的') return following === 'm' || following === 'd' ? 1.3 : 1.6
  if (/^[地得]$/.test(last)) return BETWEEN.d[following]
  const isShort =
    !TENSE.test(last) &&
    last.length === 1 &&
    (role === 'v' || (following === 'm' && (role || length < 3))) &&
    before !== '一' &&
    !/[dp]/.test(following) // 买 二手
  const price = BETWEEN[/\d$/.test(last) ? 'a' : role][following]
  return price + (isShort ? (following === 'm' ? 2 : 3) : length === 1 ? 0.8 : 0)
}

const DENIAL = /^(?:千万|最好|一定|永远|从来|并|先)?(?:别|没|不|不[要能是会用得准许该敢想算]|没有)(?:再|急着|着急)?$/
const NEW_THOUGHT = /^(?:[先再才又却]|还是|而是|但是?|所以|因为|怎么.*|为什么|可以|谁)$/

/** Is this a place within a short quote? */
function isQuoted(before: string, after: string): boolean {
  const [begun = ''] = /[“‘「『《][^”’」』》]*$/.exec(before) ?? []
  const [left = ''] = /^[^“‘「『《”’」』》]*[”’」』》]/.exec(after) ?? []
  return !!begun && !!left && begun.length + left.length <= 9
}

const ENDLESS = 28 // characters of one word

/** A text in the pieces that no line may tear; only endless ones are cut. */
export function piecesOf(text: string): Piece[] {
  const words: string[] = []
  for (const word of wordsOf(text))
    if (!word.trim() && words.length) words.push(words.pop() + word)
    else words.push(...(word.length > ENDLESS ? word.match(/.{1,12}/gsu)! : [word]))
  const bare = words.map(word => word.trimEnd())
  const roles = bare.map(roleOf)
  const pieces: Piece[] = []
  let open = ''
  let at = 0
  let denies = false
  for (const [n, word] of words.entries()) {
    open += word
    at += word.length
    const [last = '', next = ''] = [bare[n], bare[n + 1]]
    const asks = next[0] === bare[n - 1]?.at(-1) // 能不能
    denies = (denies || (DENIAL.test(last) && !asks)) && !MARKS.test(last) && !NEW_THOUGHT.test(next)
    const isFree = !next || word.endsWith(PAUSE)
    const cost = isFree ? FREE : costAfter(bare, roles, n, open.trim().length)
    if (cost === NEVER || isQuoted(text.slice(0, at), text.slice(at))) continue
    const parts = denies && !isFree && !/[dp]/.test(roles[n + 1]!)
    const beside = !isFree && text.includes(PAUSE) ? BESIDE_A_PAUSE : 0
    pieces.push({ text: open, cost: cost + beside + (parts ? DENIED : 0), denies })
    open = ''
  }
  return pieces
}
