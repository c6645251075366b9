/*
 * Computes short sound effects as mono samples at `RATE`, without any recordings. `tone` gives a
 * gliding sine and `air` filtered noise, both steered by curves over seconds for pitch and level.
 * `together` adds such parts up, each with its own level and delay, and `bell` and `thump` are
 * ready-made recipes. The list at the end holds functions, so an effect is computed when its
 * `sound` is called and not on import.
 */
import { dice } from '../presenters/drawing/brush.ts'
import { RATE } from './instruments.ts'

// Short sounds that mark a moment of a video.

const TAU = Math.PI * 2
type Curve = (t: number) => number

/**
 * Glides by equal ratios, as the ear hears pitch: halfway from 360 to 880 is about 563, not 620.
 * Outside 0 to 1 it holds the end value; neither end may be 0.
 */
const between = (from: number, to: number, t: number) => from * (to / from) ** Math.min(1, Math.max(0, t))
/** Rises to 1 at `peak` and falls from there, both in seconds. */
const swell =
  (rise: number, peak: number, fall: number): Curve =>
  t =>
    t < peak ? Math.exp(-(((peak - t) / rise) ** 2)) : Math.exp(-(t - peak) / fall)
/**
 * The short rise from 0 avoids a click at the start; after that the level drops to about 37% every
 * `fall` seconds.
 */
const struck =
  (fall: number, attack = 0.002): Curve =>
  t =>
    Math.min(1, t / attack) * Math.exp(-t / fall)

/** A tone whose pitch and level follow curves. */
function tone(seconds: number, pitch: Curve, level: Curve): Float32Array {
  // Phase is summed sample by sample because the pitch moves; a sine of pitch times time would
  // jump to wrong frequencies during a glide.
  let phase = 0
  return Float32Array.from({ length: Math.ceil(seconds * RATE) }, (_, i) => {
    const t = i / RATE
    phase += (TAU * pitch(t)) / RATE
    return level(t) * Math.sin(phase)
  })
}

/** Noise around a pitch that moves; `width` is the share of the pitch that is let through. */
function air(seconds: number, pitch: Curve, width: number, level: Curve, seed = 1): Float32Array {
  const next = dice(seed)
  let [low, band] = [0, 0]
  return Float32Array.from({ length: Math.ceil(seconds * RATE) }, (_, i) => {
    const t = i / RATE
    // This kind of filter grows unstable when tuned too high, so the pitch stops at `RATE / 7`,
    // which is 6300 Hz; the riser's sweep to 7000 reaches that limit.
    const tuned = 2 * Math.sin((Math.PI * Math.min(pitch(t), RATE / 7)) / RATE)
    low += tuned * band
    band += tuned * (next() * 2 - 1 - low - width * band)
    // The filter lifts its centre by about 1 / `width`; multiplying by `width` takes that back, so
    // narrow noise isn't louder at its centre.
    return level(t) * band * width
  })
}

function together(...parts: [level: number, delay: number, sound: Float32Array][]): Float32Array {
  const ends = parts.map(([, delay, sound]) => Math.round(delay * RATE) + sound.length)
  // Lasts until the latest end, not the longest part: in chime/success the second bell runs 2.56
  // seconds from 0.11, so the whole takes 2.67.
  const out = new Float32Array(Math.max(...ends))
  for (const [level, delay, sound] of parts) {
    const from = Math.round(delay * RATE)
    for (let i = 0; i < sound.length; i++) out[from + i]! += level * sound[i]!
  }
  return out
}

/**
 * The upper partials are no whole multiples of the pitch, which sounds like metal, and they fade
 * sooner. Each part runs more than six times its own fall, so its cut-off end is close to silence.
 */
const bell = (pitch: number, fall: number) =>
  together(
    [1, 0, tone(fall * 8, () => pitch, struck(fall))],
    [0.3, 0, tone(fall * 3, () => pitch * 2.76, struck(fall * 0.4))],
    [0.12, 0, tone(fall, () => pitch * 5.4, struck(fall * 0.15))],
  )
const thump = (high: number, low: number, fall: number) =>
  tone(fall * 6, t => low + (high - low) * Math.exp(-t * 30), struck(fall))

export interface Effect {
  sourceId: string
  name: string
  category: string
  sound: () => Float32Array
}

export const effects: Effect[] = [
  {
    sourceId: 'ui_pop/soft',
    name: '柔和气泡',
    category: '提示',
    sound: () => tone(0.16, t => between(360, 880, t / 0.07), struck(0.035, 0.006)),
  },
  {
    sourceId: 'ui_pop/step',
    name: '轻点一下',
    category: '提示',
    sound: () =>
      together(
        [0.8, 0, tone(0.08, t => between(1250, 700, t / 0.03), struck(0.014))],
        [0.3, 0, air(0.03, () => 3200, 0.7, struck(0.006))],
      ),
  },
  {
    sourceId: 'whoosh_fast/crisp',
    name: '利落掠过',
    category: '转场',
    sound: () => air(0.62, t => between(500, 5200, t / 0.3), 0.55, swell(0.11, 0.24, 0.09)),
  },
  {
    sourceId: 'whoosh_slow/gentle',
    name: '轻柔拂过',
    category: '转场',
    // The pitch climbs from 380 to 1480 Hz at about 0.6 seconds, near the loudest moment, and
    // returns; `Math.min` holds it at 380 once the half wave is over.
    sound: () => air(1.3, t => 380 + 1100 * Math.sin(Math.min(Math.PI, t * 2.6)), 0.5, swell(0.3, 0.55, 0.2), 2),
  },
  {
    sourceId: 'riser/short',
    name: '渐强上扬',
    category: '转场',
    sound: () =>
      together(
        [0.7, 0, air(1.25, t => between(600, 7000, t / 1.1), 0.4, swell(0.5, 1.08, 0.03), 3)],
        [0.3, 0, tone(1.25, t => between(180, 720, t / 1.1), swell(0.5, 1.08, 0.03))],
      ),
  },
  {
    sourceId: 'pro_impact/short',
    name: '短促重击',
    category: '强调',
    sound: () => together([1, 0, thump(190, 58, 0.11)], [0.3, 0, air(0.2, () => 1700, 0.9, struck(0.028), 4)]),
  },
  {
    sourceId: 'pro_impact/deep',
    name: '低沉回响',
    category: '强调',
    sound: () =>
      together([1, 0, thump(130, 42, 0.32)], [0.16, 0, air(1.6, t => between(900, 200, t), 0.8, struck(0.4, 0.01), 5)]),
  },
  {
    sourceId: 'chime/success',
    name: '完成提示',
    category: '点缀',
    sound: () => together([0.6, 0, bell(784, 0.2)], [0.75, 0.11, bell(1175, 0.32)]),
  },
  {
    sourceId: 'chime/notice',
    name: '清脆铃声',
    category: '点缀',
    sound: () => bell(1319, 0.4),
  },
  {
    sourceId: 'sparkle/light',
    name: '星光闪烁',
    category: '点缀',
    sound: () => {
      const pitches = [1568, 2093, 2637, 3136, 2349, 3520]
      return together(
        ...pitches.map((pitch, i): [number, number, Float32Array] => [0.7 - i * 0.08, i * 0.055, bell(pitch, 0.13)]),
      )
    },
  },
  {
    sourceId: 'camera/shutter',
    name: '相机快门',
    category: '拟声',
    sound: () =>
      together(
        [0.9, 0, air(0.06, () => 2600, 0.9, struck(0.009), 6)],
        [0.25, 0.02, air(0.07, () => 900, 0.8, struck(0.02), 7)],
        [0.8, 0.085, air(0.07, () => 3400, 0.9, struck(0.011), 8)],
      ),
  },
  {
    sourceId: 'page/turn',
    name: '翻动纸张',
    category: '拟声',
    sound: () =>
      together(
        [0.7, 0, air(0.5, t => 2200 + 1800 * Math.sin(t * 9), 0.9, swell(0.09, 0.16, 0.07), 9)],
        [0.5, 0.2, air(0.2, () => 4200, 0.9, struck(0.03, 0.008), 10)],
      ),
  },
]
