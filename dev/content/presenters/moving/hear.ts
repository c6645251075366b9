import { RATE } from '../voice/wav.ts'
import type { MouthShape, Viseme } from './mouth.ts'
import type { Beat, Phrase } from './pose.ts'

/** What a mouth, a head and brows need to know of a sound; all times in seconds. */
export interface Heard {
  seconds: number
  visemes: Viseme[]
  phrases: Phrase[]
  beats: Beat[]
}

const STEP = 0.02

/** Vowels and hisses by how bright they sound. */
const byBrightness: [number, MouthShape][] = [
  [0.09, 'tongue'],
  [0.14, 'kiss'],
  [0.172, 'half'],
  [0.225, 'smile'],
  [0.6, 'wide'],
  [Number.POSITIVE_INFINITY, 'teeth'],
]

/** Follows a sound whose words nobody knows by its loudness and brightness. */
export function hear(pcm: Int16Array): Heard {
  const size = RATE * STEP
  const steps = Math.floor(pcm.length / size)
  const loud = new Float32Array(steps)
  const bright = new Float32Array(steps)
  for (let s = 0; s < steps; s++) {
    let own = 0
    let change = 0
    for (let i = s * size; i < (s + 1) * size; i++) {
      own += pcm[i]! ** 2
      change += (pcm[i]! - (pcm[i - 1] ?? 0)) ** 2
    }
    loud[s] = Math.sqrt(own / size) / 32768
    bright[s] = Math.sqrt(change / (own + 1))
  }
  const usual = loud.filter(v => v > 0.01).sort()
  const full = usual[Math.floor(usual.length * 0.85)] ?? 1
  const silent = Math.max(0.006, full * 0.09)

  const visemes: Viseme[] = []
  const phrases: Phrase[] = []
  const beats: Beat[] = []
  let begun: number | undefined
  let quiet = 0
  for (let s = 0; s < steps; s++) {
    const start = s * STEP
    const end = start + STEP
    if (loud[s]! < silent) {
      quiet++
      if (begun !== undefined && quiet * STEP >= 0.16) {
        phrases.push({ start: begun, end: end - quiet * STEP, mark: '' })
        begun = undefined
      }
      continue
    }
    begun ??= start
    quiet = 0
    const level = loud[s]! / full
    const shape = byBrightness.find(([most]) => bright[s]! < most)![1]
    const closes = level < 0.25 && shape !== 'teeth'
    visemes.push({ start, end, shape: closes ? 'closed' : shape, soft: Math.min(1.05, 0.45 + level * 0.5) })
    if (level > 1.05 && loud[s]! >= Math.max(...loud.subarray(Math.max(0, s - 25), s + 26)))
      beats.push({ at: start, size: Math.min(1, level - 0.7) })
  }
  if (begun !== undefined) phrases.push({ start: begun, end: steps * STEP, mark: '' })
  // A long silence ends a sentence.
  phrases.forEach((phrase, i) => {
    if ((phrases[i + 1]?.start ?? Number.POSITIVE_INFINITY) - phrase.end > 0.33) phrase.mark = '。'
  })
  return { seconds: pcm.length / RATE, visemes, phrases, beats }
}
