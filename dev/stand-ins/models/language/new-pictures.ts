import { kindOf, wordsOf } from '../../../../src/shared/video/dictionary.ts'
import { cleanText } from '../../../../src/shared/video/subtitle-text.ts'
import { type Picture, type Point, type Segment, shared, spoken } from './picture.ts'
import { UNIT, withFigures } from './written-numbers.ts'

// Pictures of sentences that the model has never seen. Nothing that is said gets lost: what a sentence counts, dates or
// prices becomes a list, its figure is shown as one, and of any other the first clause leads and the rest follows.

interface Clause {
  text: string
  segment: number // in which it begins
  ends: boolean // a sentence
  halves?: boolean // a long one
}

const CLAUSE = /(?:[^，,。！？!?；;：:\n]|(?<=\d)[,:](?=\d))+[，,。！？!?；;：:\n”"]*/g

/** The clauses of a script as it was written; without marks every subtitle is one, and a pause or the next but one ends a sentence. */
export function clausesOf(script: string, segments: Segment[]): Clause[] {
  if (!/[，。！？；,!?;]/.test(script))
    return segments.map(({ text, index, end }, i) => {
      return { text, segment: index, ends: i % 2 === 0 || (segments[i + 1]?.start ?? end + 1) - end > 0.25 }
    })
  const owners = segments.flatMap(({ text, index }) => Array<number>(spoken(text).length).fill(index))
  let at = 0
  return (script.match(CLAUSE) ?? []).flatMap(clause => {
    const segment = owners[Math.min(at, owners.length - 1)]!
    at += spoken(cleanText(clause)).length
    const bare = clause.replace(/^\s+|[\s，,。！？!?；;：:]+(?=[”"]?\s*$)|\s+$/g, '')
    const quoted = /^[^“”]*(?:“[^“”]*”[^“”]*)*$/.test(bare) // and not cut in the middle
    const text = quoted ? bare : bare.replace(/[“”]/g, '')
    return spoken(text) ? [{ text, segment, ends: /[。！？!?\n]/.test(clause), halves: /[；;]/.test(clause) }] : []
  })
}

/** Words that only lead into a clause. */
const LEADS = new Set(
  '其实 所以 但是 但 而且 并且 不过 因为 因此 那么 那 然后 接着 首先 其次 最后 另外 还有 后来 于是 结果'.split(' '),
)
const NTH = String.raw`第(?:[一二三四五六七八九十]+|\d+)`
/** 第二，… or 第三个原因，… but not 第三方, 第一个月 */
const COUNTS = new RegExp(
  String.raw`^${NTH}(?:$|(?=[，、：\s])|个?(?:原因|理由|方法|办法|问题|好处|坏处|误区)|[点步条招种]|件事?|句话?|个(?![月人小]))`,
)
const NUMBERED = /^[0-9]+[、.](?!\d)/
/** What is counted without a word for what it is. */
const NUMBER_ALONE = new RegExp(`^${NTH}$|${NUMBERED.source}`)
const ONLY_COUNTS = /^(首先|其次|然后|最后|另外|还有|其实|所以|但是|记住|来|好|对)$/

/** What a clause says, as one would write it. */
function core(clause: string): string {
  const text = clause
    .replace(NUMBERED, '')
    .replace(COUNTS, '')
    .replace(/^[是，、\s]+/, '')
  const words = wordsOf(text)
  while (words.length > 2 && LEADS.has(words[0]!)) words.shift()
  return withFigures(words.join(''))
}

const VALUE = String.raw`[¥￥$]?\d[\d.,]*万?`
const NUMBER = String.raw`(?<![\d:：.])[-−]?${VALUE}(?:\s*${UNIT}?\s*[-–~～—至到]\s*${VALUE})?`
const SUM = String.raw`(?<![\d:：.]|[A-Za-z]\s*)[¥￥$]?(?:\d[\d.,]+万?|\d万)` // but GCC 13 is a name
const FIGURE = new RegExp(
  `^(.*?)(?:就?是|为|就|只要|只需|一共|总共)?(大?约|大概|差不多|将近|不到)?\\s*(${NUMBER}\\s*${UNIT}(?:起|左右|以上|以下|以内)?|${SUM})$`,
)

/** What is counted, and the figure with which a clause ends. */
function counted({ text }: Point): { what: string; figure: string } | undefined {
  const [, what = '', hedge = '', figure] = FIGURE.exec(text) ?? []
  const about = hedge && hedge !== '不到' ? '约' : hedge
  return figure ? { what: what.trim(), figure: about + figure } : undefined
}

/** What a clause says of something, and so much of it: 碗里放 3瓣蒜末 */
const AMOUNT = new RegExp(`^(.{0,4}?)((?:${NUMBER}|[一半几])${UNIT.replace('(?:', '(?:滴|把|撮|点|块|')}.+)$`)
const DATE = /^(?:每?周[一二三四五六日]|(?:\d+|[一二三四五六七八九十]+)月)/

const MOST_ROWS = 4

/** Of more points than a picture has rows, neighbours share one. */
function inRows(points: Point[], mark = '，', most = MOST_ROWS): Point[] {
  const each = Math.ceil(points.length / most)
  return points.flatMap((point, i) => {
    const text = points.slice(i, i + each).map(other => other.text)
    return i % each ? [] : [{ ...point, text: text.join(mark) }]
  })
}

type Drawn = Pick<Picture, 'heading' | 'type' | 'points'>

/** What makes one expect a list or an answer: 记住一个比例, 要花多少钱 */
const ANNOUNCES = /[一这几两三四五六\d][个点步样种件条招句]|账|比例|清单|为什么|怎么|多少|哪/
const MONEY = /[¥￥$元块万]|\d{3}$/

/** Everything in a sentence is one of the same kind: amounts, dates or prices. */
function listIn(points: Point[], announced?: string): Drawn | undefined {
  const amounts = points.map(({ text }) => AMOUNT.exec(text))
  if (points.length > 2 && amounts.every(Boolean)) {
    const [, place = ''] = amounts[0]!
    const own = points.map((point, i) => ({ ...point, text: amounts[i]![2]!.replace(/^一/, '1') }))
    const heading = place.length > 1 ? place : announced
    return heading ? { heading, type: 'features', points: inRows(own, '、') } : undefined
  }
  if (points.length < 2) return
  if (announced && points.every(({ text }) => DATE.test(text)))
    return { heading: announced, type: 'timeline', points: inRows(points) }
  const prices = points.map(counted)
  if (!prices.every(price => price && price.what.length > 1 && MONEY.test(price.figure))) return
  if (points.length > 2)
    return announced ? { heading: announced, type: 'features', points: inRows(points, '、') } : undefined
  const sides = points.map((point, i) => ({ ...point, text: `${prices[i]!.what}：${prices[i]!.figure}` }))
  return { heading: announced ?? '算一笔账', type: 'comparison', points: sides }
}

/** The figure that a sentence is about, what it counts, and what else is said. */
function figureIn(points: Point[]): Drawn | undefined {
  const figures = points.filter(point => counted(point) && !/\d.*、/.test(point.text)) // 贷100万、30年 only says of what
  const point = figures.find(({ text }) => /[%％折¥￥$元块万]/.test(text)) ?? figures[0]
  if (!point) return
  const at = points.indexOf(point)
  const { what, figure } = counted(point)!
  const lead = points[at - 1]
  const isNews = /[%％折¥￥$元块万]/.test(figure)
  if (at > 1 || (lead && !isNews) || /[前后]$/.test(what)) return
  const priced = (heading: string, shown: string, used: Point[]): Drawn => {
    const others = points.filter(other => !used.includes(other))
    return { heading, type: 'price', points: [{ ...point, text: shown }, ...inRows(others, '，', 2)] }
  }
  // 我家4口人，水果从860元降到512元: a sentence with more figures tells how they belong together.
  if (lead && /\d/.test(lead.text + what)) return
  // 30 分钟充到 60%: the first figure belongs to the second one.
  if (/\d/.test(what)) return priced(point.text, figure, [point])
  // 买燃油车，最高补贴 1.5万: what stands right before the figure is too little for a heading.
  if (lead && what.length < 5) return priced(what ? `${lead.text}，${what}` : lead.text, figure, [lead, point])
  return what.length > 2 ? priced(what, figure, [point]) : undefined
}

const TURNS = /^(?:不是|别|不要)(.+)$/
const STEP = new RegExp(`^(?:${NTH}步|首先|先)`)
const MOST_OF_A_TITLE = 15 // characters
const ASKS = /为什么|怎么|如何|到底|哪|什么|多少|吗$/

/** The first and the last picture are posters: they say one thing, as much of it as can be read at once. */
function posterOf(points: Point[], type: 'statement' | 'closing'): Drawn {
  const [first, second, ...rest] = points as [Point, ...Point[]]
  if (!second) return { heading: first.text, type, points }
  const together = { ...first, text: `${first.text}，${second.text}` }
  if (together.text.length <= MOST_OF_A_TITLE) return posterOf([together, ...rest], type)
  // 上个月下大雨 only says when: what happened is what makes one stay.
  const isSetting =
    !ASKS.test(first.text) &&
    second.text.length > 6 &&
    (ASKS.test(second.text) || kindOf(wordsOf(first.text)[0]!) === 't')
  if (type === 'statement' && isSetting) return posterOf([{ ...first, text: second.text }, ...rest], type)
  // What follows is no less than what leads to it.
  return { heading: first.text, type: 'network', points: inRows([second, ...rest]) }
}

/** The picture of one sentence, or of so much of it as there is time for. */
function pictureOf(
  said: Clause[],
  texts: string[],
  place: 'opens' | 'closes' | 'between',
  announced?: string,
): Drawn[] {
  const pointsOf = (clauses: Clause[]) =>
    clauses.flatMap(({ text, segment }): Point[] => {
      const shown = ONLY_COUNTS.test(text) ? '' : core(text)
      return shown ? [{ text: shown, segment, words: shared(spoken(cleanText(text)), texts[segment]!) }] : []
    })
  const points = pointsOf(said)
  if (!points.length) return []
  if (place !== 'between') return [posterOf(points, place === 'opens' ? 'statement' : 'closing')]
  // 能，但要先备案: an answer in a word is no heading.
  if (points.length > 1 && points[0]!.text.length < 3) {
    const [one, two] = points.splice(0, 2) as [Point, Point]
    points.unshift({ ...one, text: `${one.text}，${two.text}` })
  }
  const counts = said.flatMap(({ text }, i) => (COUNTS.test(text) ? [i] : []))
  if (counts.length > 1 && announced) {
    const each = counts.flatMap((from, n) => inRows(pointsOf(said.slice(from, counts[n + 1])), '，', 1))
    return [{ heading: announced, type: /步/.test(said[0]!.text) ? 'process' : 'features', points: inRows(each) }]
  }
  const drawn = listIn(points, announced) ?? figureIn(points) ?? toldIn(said, points, announced)
  return [numbered(drawn, points[0]!.text, said)]
}

/** Whoever hears 第三 reads it, too, above the one thing that it counts. */
function numbered(drawn: Drawn, first: string, said: Clause[]): Drawn {
  const { heading, points } = drawn
  const [number, another] = said.flatMap(({ text }) => NUMBER_ALONE.exec(text) ?? [])
  const isAbove = first.startsWith(heading) || heading.startsWith(first)
  if (!number || another || !said[0]!.text.startsWith(number) || !isAbove) return drawn
  const told = `${number}${number.startsWith('第') ? '，' : ''}${heading}`
  return {
    ...drawn,
    heading: told,
    points: points.map(point => (point.text === heading ? { ...point, text: told } : point)),
  }
}

/** What is said first is the heading of the rest. */
function toldIn(said: Clause[], points: Point[], announced?: string): Drawn {
  const [lead, ...rest] = points as [Point, ...Point[]]
  if (rest.length === 1 && TURNS.test(said[0]!.text) && /^(而是|是|要)/.test(said[1]!.text))
    return { heading: announced ?? lead.text, type: 'comparison', points }
  // Only what is announced as steps is numbered, and then all of it.
  const type = rest.length > 1 && !STEP.test(said[0]!.text) && STEP.test(said[1]!.text) ? 'process' : 'network'
  return { heading: lead.text, type, points: rest.length ? inRows(rest) : [lead] }
}

const BEGINS = new RegExp(`^(?:${NTH}(?![次眼口])|首先)|${NUMBERED.source}`)
const SHORTEST = 1.8 // seconds
const LONGEST = 12.5
const ENOUGH = 2.2 // for a picture; a shorter sentence shares that of the next one
const TOO_LONG = 9
const LONG = 5

/** The clause that begins the last sentence, or the last two where that one is over too soon. */
function farewellIn(clauses: Clause[], all: Segment[]): number {
  const begins = clauses.flatMap((_, i) => (!i || clauses[i - 1]!.ends ? [i] : []))
  const [before, last] = [begins.at(-2) ?? 0, begins.at(-1)!]
  const startOf = (i: number) => all[clauses[i]!.segment]!.start
  return all.at(-1)!.end - startOf(last) < ENOUGH && startOf(last) - startOf(before) < 3.5 ? before : last
}

/** Where short things are counted one after the other, which share a picture: 第一句，…。第二句，… */
function countedIn(own: Clause[], all: Segment[]): [from: number, to: number] | undefined {
  const begins = own.flatMap((_, i) => (!i || own[i - 1]!.ends ? [i] : []))
  const isCounted = (i: number) => COUNTS.test(own[i]!.text)
  const from = begins.find(isCounted)
  const to = begins.find(i => i > (from ?? i) && !isCounted(i))
  if (!from || !to || begins.indexOf(to) - begins.indexOf(from) < 2) return
  const startOf = (i: number) => all[own[i]!.segment]!.start
  return startOf(to) - startOf(from) < LONGEST ? [from, to] : undefined
}

export function newPictures(segments: Segment[], all: Segment[], clauses: Clause[]): Picture[] {
  const [from, to] = [segments[0]!.index, segments.at(-1)!.index]
  const texts = all.map(({ text }) => spoken(text))
  const own = clauses.filter(({ segment }) => from <= segment && segment <= to)
  const farewell = farewellIn(own, all)
  const list = countedIn(own, all)
  const parts: Clause[][] = []
  for (const [i, clause] of own.entries()) {
    const part = parts.at(-1)
    const before = own[i - 1]
    const lasts = part ? all[clause.segment]!.start - all[part[0]!.segment]!.start : 0
    const begins = i === farewell || i === list?.[1] || BEGINS.test(clause.text)
    // What is left of a sentence has to be enough for a picture.
    const next = own.findIndex((other, k) => k > i && own[k - 1]!.ends && other.segment > clause.segment)
    const left = (next < 0 ? all.at(-1)!.end : all[own[next]!.segment]!.start) - all[clause.segment]!.start
    const most = left < ENOUGH ? LONGEST : before?.halves ? LONG : TOO_LONG
    const isWithin = list && i > list[0] && i < list[1]
    const isOver =
      i > farewell || isWithin ? false : before?.ends ? lasts >= (begins ? SHORTEST : ENOUGH) : lasts > most
    if (!part || (isOver && clause.segment > before!.segment)) parts.push([clause])
    else part.push(clause)
  }
  let announced: string | undefined
  return parts.flatMap((part, i) => {
    const first = part[0]!.segment
    const last = Math.max(first, (parts[i + 1] ? parts[i + 1]![0]!.segment : to + 1) - 1)
    const place = first === 0 ? 'opens' : last === all.length - 1 ? 'closes' : 'between'
    const pictures = pictureOf(part, texts, place, announced)
    announced = part.map(({ text }) => core(text)).findLast(text => ANNOUNCES.test(text)) ?? announced
    return pictures.map(picture => ({ ...picture, first, last }))
  })
}
