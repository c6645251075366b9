import { clamp, lerp } from '../drawing/brush.ts'
import { type Mouth, REST } from '../drawing/mouth.ts'

export type MouthShape = 'rest' | 'closed' | 'lip' | 'wide' | 'half' | 'smile' | 'round' | 'kiss' | 'teeth' | 'tongue'

export const mouthShapes: Record<MouthShape, Mouth> = {
  rest: REST,
  closed: { open: 0, wide: 0.97, round: 0.05, teeth: 0, tongue: 0, press: 1, tuck: 0 },
  lip: { open: 3.2, wide: 0.99, round: 0, teeth: 0.9, tongue: 0, press: 0, tuck: 1 },
  wide: { open: 20, wide: 1, round: 0, teeth: 0.85, tongue: 0.4, press: 0, tuck: 0 },
  half: { open: 11.5, wide: 1.03, round: 0, teeth: 0.85, tongue: 0.45, press: 0, tuck: 0 },
  smile: { open: 6.5, wide: 1.12, round: 0, teeth: 0.9, tongue: 0.3, press: 0, tuck: 0 },
  round: { open: 13, wide: 0.76, round: 0.8, teeth: 0.2, tongue: 0.15, press: 0, tuck: 0 },
  kiss: { open: 5.5, wide: 0.62, round: 1, teeth: 0, tongue: 0, press: 0, tuck: 0 },
  teeth: { open: 5, wide: 1.03, round: 0.1, teeth: 1, tongue: 0, press: 0, tuck: 0 },
  tongue: { open: 8, wide: 1, round: 0, teeth: 0.7, tongue: 1, press: 0, tuck: 0 },
}

/** A shape and when it is held, in seconds; `soft` opens it less than fully. */
export interface Viseme {
  shape: MouthShape
  start: number
  end: number
  soft?: number
}

/** A phoneme as the synthesiser names it, in seconds. */
export interface Sound {
  id: string
  start: number
  end: number
}

const consonants: [RegExp, MouthShape][] = [
  [/^(m|p|b|ph)$/, 'closed'],
  [/^[fv]$/, 'lip'],
  [/^(ts|s|z|ʃ|ʒ|tɕ|ɕ|dʒ|tʃ|χ?ʂ|ʐ|r|ɹ)/, 'teeth'],
  [/^(t|d|l|n|θ|ð)/, 'tongue'],
  [/^(w|u|y|ʊ|ɥ)/, 'kiss'],
  [/^(o-)/, 'half'],
  [/^(o|ɔ)/, 'round'],
  [/^(iɛ|ɛ|e|ə|ɜ|ɚ|ʌ|æ)/, 'half'],
  [/^(ia|a|ɑ)/, 'wide'],
  [/^(i|j|ɪ)/, 'smile'],
]
/** Vowels that move from one shape to another. */
const glides: [RegExp, MouthShape, MouthShape][] = [
  [/^(ɑu|ɑo|aʊ)/, 'wide', 'kiss'],
  [/^(ai|aɪ)/, 'wide', 'smile'],
  [/^(ei|eɪ)/, 'half', 'smile'],
  [/^(ou|əʊ)/, 'round', 'kiss'],
  [/^iou/, 'smile', 'kiss'],
  [/^(ua|uɑ)/, 'kiss', 'wide'],
  [/^uo/, 'kiss', 'round'],
  [/^(iɛ|yɛ)/, 'smile', 'half'],
  [/^(ia|iɑ)/, 'smile', 'wide'],
  [/^onɡ/, 'round', 'round'],
  [/^ər/, 'half', 'half'],
]
const BURST = /^(p|b|ph)$/
const THROAT = /^(k|ɡ|χ|h|ŋ)/

/** The mouth shapes of a speech. */
export function visemes(sounds: Sound[]): Viseme[] {
  const out: (Viseme & { throat?: boolean })[] = []
  for (const { id, start, end } of sounds) {
    const glide = glides.find(([test]) => test.test(id))
    if (glide) {
      const middle = start + (end - start) * 0.55
      out.push({ shape: glide[1], start, end: middle }, { shape: glide[2], start: middle, end })
      continue
    }
    const shape = consonants.find(([test]) => test.test(id))?.[1] ?? 'half'
    // Lips meet before the burst of a "b" or "p" is heard.
    const early = BURST.test(id) ? start - 0.045 : start
    const before = out.at(-1)
    if (before) before.end = Math.max(before.start, Math.min(before.end, early))
    out.push({ shape, start: early, end, throat: THROAT.test(id) })
  }
  // The back of the throat leaves the lips where their neighbours want them.
  return out.map((viseme, i) => {
    if (!viseme.throat) return viseme
    const next = out[i + 1]
    const shape = (next?.start === viseme.end ? next.shape : out[i - 1]?.shape) ?? 'half'
    return { ...viseme, shape, soft: 0.55 }
  })
}

const REACH = 0.062 // seconds to either side over which shapes flow into each other
const firmness: Partial<Record<MouthShape, number>> = { closed: 0.034, lip: 0.04 } // lips that must meet do it faster

function share(x: number): number {
  const u = clamp((x + 1) / 2)
  return u * u * (3 - 2 * u)
}
const presence = (v: Viseme, t: number, reach: number) => share((v.end - t) / reach) - share((v.start - t) / reach)

const features = Object.keys(REST) as (keyof Mouth)[]

/** The mouth at a time: the shapes near it, blended, then lips that meet on top. */
export function mouthAt(track: Viseme[], t: number): Mouth {
  const near = between(track, t - REACH, t + REACH)
  const now: Mouth = { ...REST, wide: 0 }
  let spoken = 0
  let total = 0
  for (const viseme of near) {
    const part = presence(viseme, t, REACH)
    spoken += part
    if (firmness[viseme.shape]) continue
    total += part
    for (const f of features) now[f] += mouthShapes[viseme.shape][f] * part * (f === 'open' ? (viseme.soft ?? 1) : 1)
  }
  const silent = Math.max(0, 1 - spoken)
  for (const f of features) now[f] = total + silent > 0.02 ? (now[f] + REST[f] * silent) / (total + silent) : REST[f]
  for (const viseme of near) {
    const reach = firmness[viseme.shape]
    if (!reach) continue
    const k = clamp(presence(viseme, t, reach) * 1.15)
    for (const f of features) now[f] = lerp(now[f], mouthShapes[viseme.shape][f], k)
  }
  return now
}

/** The members of a list in time order that touch a span. */
function between(track: Viseme[], from: number, to: number): Viseme[] {
  let low = 0
  let high = track.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (track[middle]!.end < from) low = middle + 1
    else high = middle
  }
  let end = low
  while (end < track.length && track[end]!.start <= to) end++
  return track.slice(low, end)
}
