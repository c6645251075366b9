import { kindOf, wordsOf } from './dictionary.ts'
import learned from './line-breaks.json' with { type: 'json' }
import { LEADS, UNIT_SIGNS } from './subtitle-text.ts'

// Where the lines of a text may end, and how good each place is. Chinese has no spaces: whoever breaks anywhere tears
// words, and whoever breaks between any two words leaves a "把" or a "第" alone at the end of a line. What makes a good
// place is learned: dev/content/line-breaks.txt shows in many texts where lines end well, and gives each trait of a place
// (the words around it, their kinds and lengths) its weight. A bad line is mended by more such texts, not by a rule here.
// "放大米里" says the opposite of "千万别放大米里": a piece tells whether it denies the next one.

/** A gap where a speaker pauses and no mark is written. */
export const PAUSE = '\u2002'

/** Where whoever wrote a text lets its lines end. Nothing is seen of it. */
export const TURN = '\u200b'

export const withoutTurns = (text: string): string => text.replaceAll(TURN, '')

/** What stays together, what it costs to end a line after it, whether it denies what follows, and whether it ends a phrase. */
export interface Piece {
  text: string
  cost: number
  denies: boolean
  turns: boolean // its writer lets a line end after it
}

const CLOSES = new RegExp(`^(?:[\\p{Pe}\\p{Pf}\\p{Po}${UNIT_SIGNS}…—～~-]|\\s)+$`, 'u')
const OPENS = new RegExp(`(?:${LEADS.source}|[#@-])$`, 'u')
const ADDS = /^[+=≈×÷→]$/
const MARKS = /[，、；：。！？,;:!?]$/
const LISTED = /[\d一二两三四五六七八九十]、$/ // 第二、三、七天
const LATIN = /^[!-~μ]*[a-z][!-~μ]*$/i
const HAN = /\p{Script=Han}/u
const BARE = /^\d+(?:[.~至-]\d+)*$/ // a figure that counts nothing: iPhone 15, but not iPhone 3个月
const NEVER = Number.POSITIVE_INFINITY

function classOf(word: string): string {
  if (OPENS.test(word)) return '<'
  if (CLOSES.test(word)) return '>'
  return LATIN.test(word) ? 'L' : kindOf(word) || 'n'
}

/** What speaks for or against the end of a line, for the place behind each word. */
export function traitsOf(words: string[]): string[][] {
  const all = ['#', ...words, '#', '#']
  const kinds = all.map(classOf)
  const sized = all.map((word, i) => kinds[i]! + Math.min(3, word.length))
  const named = all.map((word, i) => (kinds[i] === 'm' ? word.at(-1)! : word)) // of a quantity its unit counts
  return words.map((_, n) => {
    const [k0, k1, k2, k3] = kinds.slice(n)
    const [s0, s1, s2, s3] = sized.slice(n)
    const [w0, w1, w2, w3] = named.slice(n) as [string, string, string, string]
    const [end, start] = [w1.at(-1), w2[0]]
    const left = Math.min(3, words.slice(0, n + 1).join('').length)
    const right = Math.min(3, words.slice(n + 1).join('').length)
    return [
      ...['|', `${left}|`, `|${right}`, `|${right}${k1}${k2}`],
      ...[`${s0}_|`, `${s1}|`, `|${s2}`, `|_${s3}`, `${s1}|${s2}`],
      ...[`${k1}|${k2}`, `${k0}${k1}|${k2}`, `${k1}|${k2}${k3}`],
      ...[`=${w0}_|`, `=${w1}|`, `|=${w2}`, `|_=${w3}`],
      ...[`-${end}|${k2}`, `-${end}|${k2}${k3}`, `${k1}|${start}-`, `${k0}${k1}|${start}-`],
    ]
  })
}

let weights: Map<string, number> | undefined
const weightOf = (trait: string): number => {
  weights ??= new Map(
    learned.split('\n').flatMap(line => {
      const [weight, ...traits] = line.split(' ')
      return traits.map(trait => [trait, Number(weight)] as const)
    }),
  )
  return weights.get(trait) ?? 0
}

const EVEN = 1.8 // what a place costs that is as often good as bad
const SURE = 0.55 // and how much less, the surer it is a good one
const TORN = 3.8 // nobody ends a line there
const FREE = 0
const IN_A_COUNT = 2.5
const BEHIND_A_SIGN = 0.5 // 299元+|99元
const IN_A_NAME = 3.5 // Visual Studio, 15 Pro, 男/女
const IN_ENGLISH = 1.2
const BESIDE_A_PAUSE = 1 // where a subtitle has one
const AT_A_TURN = 0.2 // of its usual price
const BESIDE_A_TURN = 1.5 // where a text has some

const SPANS = /^[至到~～–—/×-]$/

/** 7:00至9:30, 三斤到五斤, 周一到周五, 9元/斤: is that word between two others that are one amount with it? */
function spans(words: string[], n: number): boolean {
  if (!SPANS.test(words[n] ?? '')) return false
  const isLed = /^\p{Sc}$/u.test(words[n + 1] ?? '') // ¥299～¥399
  const [before, after] = [words[n - 1], words[n + (isLed ? 2 : 1)]].map((word = '') => kindOf(word))
  return words[n] === '/' ? before === 'm' || /[a-z]$/i.test(words[n - 1]!) : before === after && /[mt]/.test(before!)
}

/** Two words that are one amount: 12|万元, 三十九点|九元, 三块|五一斤, 8毛|8. */
const ONE_AMOUNT =
  /\d\|(?!千万别)[百千万亿]|点\|[零一二三四五六七八九]+[元万亿倍]|[块毛]\|(?:\d$|[一二三四五六七八九]一)/

/** 加椰果+2元: behind a word that is no amount itself, the sign belongs to the amount that it adds. */
function addsAmount(words: string[], n: number): boolean {
  const [before, after] = [words[n - 1] ?? '', words[n + 1] ?? '']
  return words[n] === '+' && /[\p{Script=Han}\p{Pe}]$/u.test(before) && kindOf(before) !== 'm' && kindOf(after) === 'm'
}

/** The price of a line's end behind the nth word. */
function costAfter(words: string[], n: number, traits: string[], torn: number): number {
  const [last = '', next = ''] = [words[n], words[n + 1]]
  if (addsAmount(words, n)) return NEVER
  if (addsAmount(words, n + 1)) return BEHIND_A_SIGN
  if (CLOSES.test(next) || ADDS.test(next) || OPENS.test(last) || spans(words, n) || spans(words, n + 1)) return NEVER
  if (MARKS.test(last)) return !LISTED.test(words[n - 1] + last) ? FREE : n < 2 ? NEVER : IN_A_COUNT // 一、不懂装懂
  if (ADDS.test(last) && !LATIN.test(next)) return BEHIND_A_SIGN
  if (last === '/') return IN_A_NAME
  if ((LATIN.test(last) && BARE.test(next)) || ONE_AMOUNT.test(`${last}|${next}`)) return NEVER
  if (LATIN.test(next) && (LATIN.test(last) || BARE.test(last)))
    return words.some(word => HAN.test(word)) ? IN_A_NAME : IN_ENGLISH
  const cost = EVEN - SURE * traits.reduce((sum, trait) => sum + weightOf(trait), 0)
  return cost > torn ? NEVER : Math.max(FREE, cost)
}

/** Whoever wrote a text knows its turns better than any examples: these only tell which of them is the best. */
function costBesideTurns(
  words: string[],
  n: number,
  traits: string[],
  { turns, bound }: ReturnType<typeof read>,
): number {
  const isTurn = turns.has(n)
  const cost = costAfter(words, n, traits, isTurn ? NEVER : TORN)
  if (isTurn) return cost === NEVER ? NEVER : AT_A_TURN * Math.min(cost, TORN)
  return MARKS.test(words[n]!) ? cost : bound.has(n) ? NEVER : cost + BESIDE_A_TURN
}

const DENIAL =
  /^(?:千万|最好|一定|永远|从来|并|先)?(?:别|没|不|不(?:[要能会是用得准许该敢想算]|一定)|没有)(?:再|急着|着急)?$/
const NEW_THOUGHT = /^(?:[先再才又却]|还是|而是|但是?|所以|因为|怎么.*|为什么|可以|谁)$/
const MOMENT = /(?:[后前时完]|时候)$/ // 别回家以后 再打

const LEADS_ON =
  /^(?:(?:[^不没别好小疑学访]{0,4}(?:说|问|喊)道?)|然后|接着|后来|比如|例如|就是|也就是|所以|因为|但是?|不过|可是|而且|结果|于是|那么?|另外)$/

/** 他说, 然后: a part of a sentence that only leads on belongs to what follows, whatever mark stands between them, as 妈 does. */
export const leadsOn = (part: string): boolean => LEADS_ON.test(withoutTurns(part))

/** What stands between two pauses. The marks of Type-C, 元/斤 and 9.9 are none. */
const AFTER_A_PAUSE = /(?:[，；：。！？…—\u2002\p{Ps}\p{Pi}]|[,;:!?](?!\d))\p{Pf}*([^\p{P}\u2002]+)[，,：:\u2002]$/u

/** Is this a place within a short quote? */
function isQuoted(before: string, after: string): boolean {
  const [begun = ''] = /[“‘「『《][^”’」』》]*$/.exec(before) ?? []
  const [left = ''] = /^[^“‘「『《”’」』》]*[”’」』》]/.exec(after) ?? []
  return !!begun && !!left && begun.length + left.length <= 9
}

const A_PHRASE = 6 // characters between two turns: a longer one may be parted, too

/** The words of a text, behind which of them it has a turn, and behind which its phrase goes on. */
function read(text: string): { words: string[]; turns: Set<number>; bound: Set<number> } {
  const words: string[] = []
  const turns = new Set<number>()
  const bound = new Set<number>()
  for (const part of text.split(TURN)) {
    const from = words.length
    for (const word of wordsOf(part))
      if (!word.trim() && words.length) words.push(words.pop() + word)
      else words.push(...(word.length > ENDLESS ? word.match(/.{1,12}/gsu)! : [word]))
    if (part.length <= A_PHRASE) for (let n = from; n < words.length - 1; n++) bound.add(n)
    turns.add(words.length - 1)
  }
  return { words, turns, bound }
}

const ENDLESS = 28 // characters of one word

/** A text in the pieces that no line may tear, up to the price at which one is torn; only endless ones are cut. */
export function piecesOf(marked: string, torn = TORN): Piece[] {
  const phrased = read(marked)
  const { words, turns } = phrased
  const text = words.join('')
  const bare = words.map(word => word.trimEnd())
  const traits = traitsOf(bare)
  const pieces: Piece[] = []
  let open = ''
  let at = 0
  let denies = false
  for (const [n, word] of words.entries()) {
    open += word
    at += word.length
    const [last = '', next = ''] = [bare[n], bare[n + 1]]
    const isNew = NEW_THOUGHT.test(next) && !(next === '再' && MOMENT.test(last))
    denies = (denies || DENIAL.test(last)) && !MARKS.test(last) && !word.endsWith(PAUSE) && !isNew
    const isFree = !next || word.endsWith(PAUSE)
    const cost = isFree
      ? FREE
      : turns.size > 1
        ? costBesideTurns(bare, n, traits[n]!, phrased)
        : costAfter(bare, n, traits[n]!, torn)
    const before = text.slice(0, at)
    const [, part = ''] = AFTER_A_PAUSE.exec(before) ?? []
    if (cost === NEVER || (next && (part.length === 1 || leadsOn(part))) || isQuoted(before, text.slice(at))) continue
    const beside = !isFree && text.includes(PAUSE) ? BESIDE_A_PAUSE : 0
    pieces.push({ text: open, cost: cost + beside, denies, turns: !!next && turns.has(n) })
    open = ''
  }
  return pieces
}
