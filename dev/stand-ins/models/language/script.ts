import type { QuestionKind } from './chat.ts'
import { countIn, factsIn, topicOf } from './idea.ts'
import { anything, fields, type Script, scriptsOn, type Thought, TOPIC } from './library.ts'

// Narration scripts: what the model knows of a subject, told in as many characters as were asked for. Of any other it
// says that it is a demonstration which hasn't learnt it, and what to do.

interface Asked {
  创作描述: string
  正文字数: string
  批量创作?: { 当前条目: number; 总条数: number }
  时长校正?: { 轮次: number; 上一版正文: string }
}

/** Whoever asks again wants to read something else. */
const told = new Map<string, number>()

export const scriptQuestion: QuestionKind = {
  recognises: ({ asked }) => '创作描述' in asked && '正文字数' in asked,
  answer({ asked }) {
    const { 创作描述: direction, 正文字数, 批量创作: batch, 时长校正 } = asked as unknown as Asked
    const [min = 100, max = 120] = (正文字数.match(/\d+/g) ?? []).map(Number)
    const again = 时长校正?.上一版正文
    if (batch && !again) return writeBatch({ direction, min, max }, batch.当前条目).at(-1)!
    if (batch) {
      const variant = batch.当前条目 - 1 + 时长校正!.轮次 * batch.总条数
      return writeScript({ direction, min, max, variant, written: [again!] })
    }
    const variant = (told.get(direction) ?? 0) - (again ? 1 : 0)
    if (!again) told.set(direction, variant + 1)
    return writeScript({ direction, min, max, variant: Math.max(0, variant) })
  },
}

interface Length {
  min: number
  max: number
}

interface ScriptRequest extends Length {
  direction: string
  /** Counts the scripts on one idea: another one begins with something else. */
  variant?: number
  /** Those that it must not repeat. */
  written?: readonly string[]
}

/** So many scripts on one idea, each unlike those before it. */
export function writeBatch(request: ScriptRequest, count: number): string[] {
  const written: string[] = []
  while (written.length < count) written.push(writeScript({ ...request, variant: written.length, written }))
  return written
}

export function writeScript({ direction, variant = 0, written = [], ...length }: ScriptRequest): string {
  const { scripts, others, links, isKnown } = shelfFor(direction, variant)
  const first = variant % scripts.length
  const turn = Math.floor(variant / scripts.length)
  const own = isKnown ? [...scripts.slice(first), ...scripts.slice(0, first)] : [scripts[first]!]
  const order = [...own, ...others]
  // The shortest that was allowed is spoken too fast for its time.
  const full = { min: Math.round((length.min + length.max) / 2), max: length.max }
  const telling = { turn, written, count: countIn(direction) }
  const far = (text: string) =>
    misses(size(text), length) * FAR + misses(size(text), full) + (written.includes(text) ? FAR ** 2 : 0)
  let best = ''
  for (let more = 1; more <= Math.min(MOST, order.length) && far(best); more++) {
    // Where little is allowed, only the shorter ones may be new.
    for (const { min, max } of [full, length]) {
      const text = tellAll(order.slice(0, more), links, { ...telling, min, max })
      if (!best || far(text) < far(best)) best = text
    }
  }
  return best
}

const MOST = 9 // scripts in one narration
const FAR = 1000
const LINKS = [
  '再说一件常有人问的。',
  '还有一件，也值得说说。',
  '顺便再说一件。',
  '这件事，很多人不知道。',
  '再来一件身边的小事。',
]

const EXAMPLES = ['剩下的时间，放一段我会讲的，你看看效果。', '再放一段别的。', '还有一段，也给你看看。']

interface Shelf {
  scripts: Script[] // each of them can begin
  others: Script[]
  links: string[]
  isKnown: boolean
}

/** The scripts on an idea. */
function shelfFor(direction: string, variant: number): Shelf {
  const known = scriptsOn(direction)
  if (known) return { scripts: known.about, others: known.near, links: LINKS, isKnown: true }
  const topic = topicOf(direction)
  const facts = factsIn(direction).map(says => ({ says, shows: '' }))
  const own: Thought[] = facts.length ? [{ type: 'features', heading: topic, lines: facts }] : []
  // Whoever asks for several such subjects hears other words each time.
  const turn = [...topic].reduce((sum, letter) => sum + letter.codePointAt(0)!, 0) % anything.length
  const scripts = [...anything.slice(turn), ...anything.slice(0, turn)].map((script, i) => {
    const speaks = (_: string, value: unknown) => (typeof value === 'string' ? value.split(TOPIC).join(topic) : value)
    const about = JSON.parse(JSON.stringify(script), speaks) as Script
    return i ? about : { ...about, thoughts: [...own, ...about.thoughts] }
  })
  // A long video goes on with what the model does know.
  const examples = fields.map(field => field[variant % field.length]!)
  return { scripts, others: examples, links: EXAMPLES, isKnown: false }
}

const size = (text: string) => [...text.replace(/\s/g, '')].length
const misses = (length: number, { min, max }: Length) => Math.max(0, min - length, length - max)
const textOf = (thought: Thought, count = thought.lines.length) =>
  thought.lines
    .slice(0, count)
    .map(({ says }) => says)
    .join('')

interface Telling extends Length {
  turn: number
  written: readonly string[]
  count?: number
}

/** Several scripts, one after the other, as one narration. */
function tellAll(scripts: Script[], links: string[], { min, max, ...telling }: Telling): string {
  let text = ''
  scripts.forEach((script, i) => {
    const left = scripts.length - i
    const share = (min + max) / 2 / scripts.length
    const link = i ? (links[i - 1] ?? '') : ''
    const spent = size(text) + size(link)
    const length = left > 1 ? { min: share - 8, max: share + 8 } : { min: min - spent, max: max - spent }
    text += link
    text += tell(script, left > 1 ? [] : scripts[0]!.endings, { ...telling, ...length, before: text })
  })
  return text
}

/** One way to tell a script, and how good it is. */
interface Way {
  text: string
  worth: number
  thoughts: number
}

/** One side of a comparison tells nothing, nor does the first of three steps. */
const WHOLE = ['comparison', 'process']

/** Tells the thoughts that fit, each from its beginning and as whole as possible. */
function tell(
  { openings, thoughts }: Script,
  endings: Thought[],
  { turn, count, written, before, ...length }: Telling & { before: string },
): string {
  const opening = openings[turn % openings.length]!
  // Whoever tells a script again begins with another thought.
  const rank = (at: number) => (at + thoughts.length - (turn % thoughts.length)) % thoughts.length
  let ways: Way[] = [{ text: textOf(opening), worth: 0, thoughts: 0 }]
  thoughts.forEach((thought, at) => {
    const { type, lines } = thought
    const least = WHOLE.includes(type) ? lines.length : 1
    const untold = at === opening.leadsTo ? -30 : 0
    ways = ways.flatMap(way => [
      { ...way, worth: way.worth + untold },
      ...lines.slice(least - 1).map((_, more) => ({
        text: way.text + textOf(thought, least + more),
        worth: way.worth + (least + more === lines.length ? 10 : 5) - rank(at),
        thoughts: way.thoughts + 1,
      })),
    ])
  })
  const [ending, other] = endings.map((_, i) => textOf(endings[(turn + i) % endings.length]!))
  if (ending && other)
    ways = ways.flatMap(way => [
      way,
      { ...way, text: way.text + ending, worth: way.worth + 8 },
      { ...way, text: way.text + ending + other, worth: way.worth + 7 },
    ])
  const cost = (way: Way) =>
    100 * misses(size(way.text), length) +
    (written.includes(before + way.text) ? 90 : 0) +
    (count ? 12 * Math.abs(way.thoughts - count) : 0) -
    way.worth
  return ways.reduce((best, way) => (cost(way) < cost(best) ? way : best)).text
}
