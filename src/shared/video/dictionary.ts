import words from './words.json' with { type: 'json' }

// Where one Chinese word ends and the next begins. Browsers know that too, each a little differently, and few everyday
// words; lines have to break at the same places in the page and in the finished video.

const LONGEST = 4 // characters of a word
const RARE = 16.8 // what the rarest word costs, and one that nobody knows
const UNKNOWN = 18
const STEP = Math.log(3.5) // from one degree of commonness to the next

/** By their first character: what follows it in each word, and how common that word is. Read when first asked for. */
let known: Map<string, string> | undefined
const wordsWith = (first: string) =>
  (known ??= new Map(words.split('\n').map(line => [line[0]!, line.slice(1)]))).get(first) ?? ''

/** The less common a word is, the more it costs; what is no word has no price. */
function costOf(word: string): number | undefined {
  const others = wordsWith(word[0]!)
  const rest = word.slice(1)
  for (let at = others.indexOf(rest); at >= 0; at = others.indexOf(rest, at + 1)) {
    const degree = Number(others[at + rest.length])
    if (degree >= 0 && (!at || others[at - 1]! <= '9')) return RARE - degree * STEP
  }
  return rest ? undefined : UNKNOWN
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
export const segment = (text: string): string[] =>
  (text.match(/\p{Script=Han}+|\P{Script=Han}+/gu) ?? []).flatMap(part =>
    /^\p{Script=Han}/u.test(part) ? cut(part) : [...others.segment(part)].map(({ segment }) => segment),
  )
