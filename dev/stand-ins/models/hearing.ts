import { type Heard, hear } from '../../content/presenters/moving/hear.ts'
import type { Character, Speech } from '../../content/presenters/voice/speech.ts'
import { RATE } from '../../content/presenters/voice/wav.ts'
import { keep, recollectAll } from './memory.ts'

// The service spoke every narration itself, so it knows when each character is said. It finds its own speeches again
// in any piece cut or joined from them, by how their loudness runs.

export interface Recognised extends Heard {
  characters: Character[]
}

interface Known {
  outline: number[]
  speech: Omit<Recognised, 'seconds'>
}

const STEP = 0.01 // seconds to a value of an outline
const FLOOR = -50 // dB

let known: Known[] | undefined
const memory = () => (known ??= recollectAll('.speech.json').map(text => JSON.parse(text.toString()) as Known))

export function remember(id: string, { pcm, characters, visemes, phrases, beats }: Speech): void {
  const entry = { outline: outlineOf(pcm), speech: { characters, visemes, phrases, beats } }
  memory().unshift(entry)
  keep(`${id}.speech.json`, JSON.stringify(entry))
}

/** Loudness in whole dB; the treble is left out, because it doesn't survive every recording. */
function outlineOf(pcm: Int16Array): number[] {
  const size = RATE * STEP
  const out: number[] = []
  let [low, lower] = [0, 0]
  for (let start = 0; start < pcm.length; start += size) {
    let sum = 0
    for (let i = start; i < Math.min(start + size, pcm.length); i++) {
      low += (pcm[i]! - low) * 0.3
      lower += (low - lower) * 0.3
      sum += lower * lower
    }
    out.push(Math.max(FLOOR, Math.round(10 * Math.log10(sum / size / 2 ** 30 + 1e-9))))
  }
  return out
}

/** Where a sound lies in a known speech: `shift` is the step at which that speech would begin. */
interface Match {
  known: Known
  shift: number
  from: number
  to: number
}

const ALIKE = 1.6 // dB of mean difference
const SURE = 120 // steps that only one place in all speeches is like

/** Looks for a stretch of a sound in everything ever spoken. */
function find(outline: number[], from: number, length: number): Omit<Match, 'to'> | undefined {
  let best = ALIKE * length
  let found: Omit<Match, 'to'> | undefined
  for (const candidate of memory()) {
    const { outline: own } = candidate
    // Less than that tells a speech only where it begins.
    const last = Math.min(own.length - length, length < SURE ? 20 : own.length)
    for (let at = 0; at <= last; at++) {
      let sum = 0
      for (let i = 0; i < length && sum < best; i++) sum += Math.abs(own[at + i]! - outline[from + i]!)
      if (sum >= best) continue
      best = sum
      found = { known: candidate, shift: from - at, from }
    }
  }
  return found
}

/** How far a found stretch goes on. */
function follow(outline: number[], { known: { outline: own }, shift, from }: Omit<Match, 'to'>): number {
  const end = Math.min(outline.length, own.length + shift)
  const look = 30
  for (let at = from; at < end; at += look) {
    let sum = 0
    const stop = Math.min(end, at + look)
    for (let i = at; i < stop; i++) sum += Math.abs(own[i - shift]! - outline[i]!)
    if (sum > 5 * (stop - at)) return at
  }
  return end
}

/** How far back it already began: a cut through a sound can hide its first moments. */
function precede(outline: number[], { known: { outline: own }, shift, from }: Omit<Match, 'to'>, end: number): number {
  const look = 10
  let at = from
  while (at - look >= Math.max(end, shift)) {
    let sum = 0
    for (let i = at - look; i < at; i++) sum += Math.abs(own[i - shift]! - outline[i]!)
    if (sum > 5 * look) break
    at -= look
  }
  return at
}

function matches(outline: number[]): Match[] {
  const out: Match[] = []
  let at = 0
  while (true) {
    while (at < outline.length && outline[at]! <= FLOOR + 10) at++
    if (at >= outline.length) return out
    // A short phrase may be all that there is of a speech.
    const found = [SURE, 60, 30]
      .filter(length => at + length <= outline.length)
      .reduce<Omit<Match, 'to'> | undefined>((so, length) => so ?? find(outline, at, length), undefined)
    const to = found ? follow(outline, found) : at
    if (found && to > at) out.push({ ...found, from: precede(outline, found, out.at(-1)?.to ?? 0), to })
    at = Math.max(to, at + 30)
  }
}

/** What is said in a sound, when it was spoken here; nothing for any other. */
export function recall(pcm: Int16Array): Recognised | undefined {
  const found = matches(outlineOf(pcm))
  if (!found.length) return undefined
  const pick = <T extends { start: number; end: number }>(list: (known: Known) => T[]): T[] =>
    found.flatMap(({ known, shift, from, to }) =>
      list(known).flatMap(item => {
        const [start, end] = [item.start + shift * STEP, item.end + shift * STEP]
        const middle = (start + end) / 2 / STEP
        return middle >= Math.max(0, from - 20) && middle < to ? [{ ...item, start: Math.max(0, start), end }] : []
      }),
    )
  return {
    seconds: pcm.length / RATE,
    characters: pick(({ speech }) => speech.characters),
    visemes: pick(({ speech }) => speech.visemes),
    phrases: pick(({ speech }) => speech.phrases),
    beats: found.flatMap(({ known, shift, from, to }) =>
      known.speech.beats
        .map(({ at, size }) => ({ at: at + shift * STEP, size }))
        .filter(({ at }) => at >= from * STEP && at < to * STEP),
    ),
  }
}

/** What a face needs to speak any sound. */
export const listen = (pcm: Int16Array): Heard => recall(pcm) ?? hear(pcm)
