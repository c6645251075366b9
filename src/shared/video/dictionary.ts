import words from './words.json' with { type: 'json' }

// Where one Chinese word ends and the next begins. Browsers know that too, each a little differently, and few everyday
// words; lines have to break at the same places in the page and in the finished video.

const LONGEST = 6 // characters of a word
const RARE = 16.8 // what the rarest word costs, and one that nobody knows
const UNKNOWN = 18
const STEP = Math.log(3.5) // from one degree of commonness to the next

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

/** The less common a word is, the more it costs; what is no word has no price. */
function costOf(word: string): number | undefined {
  const others = wordsWith(word[0]!)
  const place = placeOf(word.slice(1), others)
  if (place >= 0) return RARE - Number(others[place]) * STEP
  return word.length > 1 ? undefined : UNKNOWN
}

/** v: something done, a: a quality, t: a time, d: promises more, as 怎么, 别 or 把 do. All else names a thing. */
export type Kind = 'v' | 'a' | 't' | 'd' | ''

export function kindOf(word: string): Kind {
  const others = wordsWith(word[0] ?? '')
  const kind = others[placeOf(word.slice(1), others) + 1]
  return kind && /[vatd]/.test(kind) ? (kind as Kind) : ''
}

/** A run of Chinese characters, cut into the words that are most likely. */
function cut(run: string): string[] {
  const ways = [{ cost: 0, from: 0 }]
  for (let to = 1; to <= run.length; to++)
    for (let from = Math.max(0, to - LONGEST); from < to; from++) {
      const cost = ways[from]!.cost + (costOf(run.slice(from, to)) ?? Number.POSITIVE_INFINITY)
      if (!(ways[to]! && ways[to]!.cost <= cost)) ways[to] = { cost, from }
    }
  const found: string[] = []
  for (let to = run.length; to > 0; to = ways[to]!.from) found.unshift(run.slice(ways[to]!.from, to))
  return found
}

const others = new Intl.Segmenter('zh-CN', { granularity: 'word' }) // names, figures and marks have no secrets

/** A text's words, marks and gaps, in their order. */
export const wordsOf = (text: string): string[] =>
  (text.match(/\p{Script=Han}+|\P{Script=Han}+/gu) ?? []).flatMap(part =>
    /^\p{Script=Han}/u.test(part) ? cut(part) : [...others.segment(part)].map(({ segment }) => segment),
  )
