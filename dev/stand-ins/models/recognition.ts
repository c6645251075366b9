import { listenTo } from '../../content/presenters/voice/wav.ts'
import { type Recognised, recall } from './hearing.ts'
import type { Product } from './jobs.ts'

/** A piece of text and when it is heard, in ms. */
interface Unit {
  text: string
  start: number
  end: number
}

const isSpoken = (text: string) => /[\p{L}\p{N}]/u.test(text)
const ms = (seconds: number) => Math.round(seconds * 1000)

/** Units in whole ms that follow one another, however short they are. */
function inOrder(units: Unit[]): Unit[] {
  let last = 0
  return units.map(({ text, start, end }) => {
    const from = Math.max(last, ms(start))
    last = Math.max(from + 1, ms(end))
    return { text, start: from, end: last }
  })
}

/** The heard sentences: what is said up to each mark that holds the voice. */
function sentences({ characters }: Pick<Recognised, 'characters'>): Unit[] {
  const out: Unit[] = []
  let open: Unit | undefined
  for (const [i, { text, start, end }] of characters.entries()) {
    if (isSpoken(text)) {
      open ??= { text: '', start, end }
      open.end = end
    }
    if (!open) continue
    open.text += text
    const next = characters[i + 1]
    if (next && (isSpoken(text) || !isSpoken(next.text) || next.start - open.end < 0.05)) continue
    out.push({ ...open, text: open.text.trim() })
    open = undefined
  }
  return inOrder(out)
}

/** When each spoken character of a script is heard, though the voice may have read a little differently. */
export function align(script: string, { characters }: Pick<Recognised, 'characters'>): Unit[] {
  const heard = characters.filter(({ text }) => isSpoken(text))
  const spoken = [...script].filter(isSpoken)
  const times: ({ start: number; end: number } | undefined)[] = []
  let next = 0
  for (const text of spoken) {
    const at = heard.findIndex((character, i) => i >= next && i < next + 12 && character.text === text)
    times.push(heard[at])
    if (at >= 0) next = at + 1
  }
  // What wasn't found shares the time between its neighbours.
  for (let i = 0; i < times.length; i++) {
    if (times[i]) continue
    let end = i
    while (end < times.length && !times[end]) end++
    const from = times[i - 1]?.end ?? 0
    const step = ((times[end]?.start ?? heard.at(-1)?.end ?? from) - from) / (end - i)
    for (let k = i; k < end; k++) times[k] = { start: from + step * (k - i), end: from + step * (k - i + 1) }
  }
  return inOrder(spoken.map((text, i) => ({ text, ...times[i]! })))
}

/** Answers an alignment of a script, or with none the recognised sentences. */
export async function recognise(sound: Buffer, script?: string): Promise<Product> {
  const pcm = await listenTo(sound)
  const heard = recall(pcm) ?? { characters: [] }
  if (script && !heard.characters.length) throw new Error('音频里没有可以对齐的人声')
  const reply = script
    ? { timestamp_unit: 'ms', text: script, units: align(script, heard) }
    : { timestamp_unit: 'ms', results: [{ sentence_info: sentences(heard) }] }
  return { content: Buffer.from(JSON.stringify(reply)) }
}
