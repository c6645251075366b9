import { dice } from '../presenters/drawing/brush.ts'

// Every instrument is a small model of how something sounds: a note in, mono samples out, decaying to silence.

export const RATE = 44100
const TAU = Math.PI * 2

export interface Tone {
  frequency: number // Hz
  seconds: number // until it is let go
  force: number // 0 to 1
}

const samplesFor = (seconds: number) => new Float32Array(Math.ceil(seconds * RATE))

/** Rises over `attack` seconds and, after the note is let go, falls over `release`. */
function shape(out: Float32Array, seconds: number, attack: number, release: number): Float32Array {
  const up = attack * RATE
  const off = seconds * RATE
  const down = release * RATE
  for (let i = 0; i < out.length; i++) {
    let level = i < up ? 0.5 - 0.5 * Math.cos((Math.PI * i) / up) : 1
    if (i > off) level *= Math.max(0, 1 - (i - off) / down) ** 2
    out[i]! *= level
  }
  return out
}

interface Partial {
  ratio: number
  level: number
  decay: number // seconds to a third
}

/** A struck or plucked body: partials that ring out on their own. */
function ring({ frequency, seconds }: Tone, partials: Partial[], attack: number, release: number): Float32Array {
  const longest = Math.max(...partials.map(partial => partial.decay)) * 6
  const out = samplesFor(Math.min(seconds + release, longest))
  for (const { ratio, level, decay } of partials) {
    const step = (TAU * frequency * ratio) / RATE
    if (step > 2.6) continue // too high to be heard or stored
    const fall = Math.exp(-1 / (decay * RATE))
    // A rotating pair of numbers is a sine without a call for each sample.
    const [cos, sin] = [Math.cos(step) * fall, Math.sin(step) * fall]
    let x = 0
    let y = level
    for (let i = 0; i < out.length; i++) {
      out[i]! += x
      ;[x, y] = [x * cos + y * sin, y * cos - x * sin]
    }
  }
  return shape(out, seconds, attack, release)
}

/** A piano with felt between hammer and strings: few overtones, two strings a little apart. */
function piano(tone: Tone): Float32Array {
  const { frequency, force } = tone
  const length = 3.2 * (220 / frequency) ** 0.55
  const partials = Array.from({ length: 9 }, (_, i) => {
    const n = i + 1
    const bright = (0.34 + force * 0.3) ** i
    return { ratio: n * Math.sqrt(1 + 0.0004 * n * n), level: 0.3 * force * bright, decay: length / n ** 0.8 }
  })
  const other = partials.map(partial => ({ ...partial, ratio: partial.ratio * 1.0009, level: partial.level * 0.8 }))
  return ring(tone, [...partials, ...other], 0.004, 0.35)
}

/** An electric piano: a warm bar with a short bell on top. */
function electricPiano(tone: Tone): Float32Array {
  const { frequency, seconds, force } = tone
  const out = samplesFor(Math.min(seconds + 0.4, 6))
  const long = 1.6 * (260 / frequency) ** 0.4
  for (let i = 0; i < out.length; i++) {
    const t = i / RATE
    const body = Math.exp(-t / long)
    const bend = 1.1 * force * Math.exp(-t * 5) + 0.25
    const bell = 0.1 * force * Math.exp(-t * 12) * Math.sin(TAU * frequency * 7 * t)
    const wave = Math.sin(TAU * frequency * t + bend * Math.sin(TAU * frequency * t))
    out[i] = 0.42 * force * body * (wave + bell)
  }
  return shape(out, seconds, 0.004, 0.4)
}

/** A plucked string: noise that runs round in a loop and loses its edge. */
function string(tone: Tone, { bright, sustain }: { bright: number; sustain: number }): Float32Array {
  const { frequency, seconds, force } = tone
  const out = samplesFor(Math.min(seconds + 0.5, 5))
  const period = RATE / frequency - 0.5 // the smoothing below takes half a sample
  const size = Math.floor(period)
  const share = period - size
  const next = dice(Math.round(frequency * 7))
  let [soft, softer, mean] = [0, 0, 0]
  for (let i = 0; i < size; i++) {
    soft += (next() * 2 - 1 - soft) * bright
    softer += (soft - softer) * bright
    out[i] = softer
    mean += softer / size
  }
  for (let i = 0; i < size; i++) out[i]! -= mean
  const keep = 0.5 ** (1 / (sustain * frequency)) // half as loud after `sustain` seconds
  for (let i = size; i < out.length; i++) {
    const [a, b, c] = [out[i - size]!, out[i - size - 1] ?? 0, out[i - size - 2] ?? 0]
    out[i] = 0.5 * keep * (a * (1 - share) + b + c * share)
  }
  const level = 0.9 * force
  for (let i = 0; i < out.length; i++) out[i]! *= level
  return shape(out, seconds, 0.003, 0.5)
}

const guitar = (tone: Tone) => string(tone, { bright: 0.25 + tone.force * 0.15, sustain: 0.5 })
/** A zither: brighter and longer than a guitar. */
const zither = (tone: Tone) => string(tone, { bright: 0.42, sustain: 0.9 })

const marimba = (tone: Tone) => {
  const decay = 0.32 * (440 / tone.frequency) ** 0.5
  const level = 0.5 * tone.force
  const partials = [
    { ratio: 1, level, decay },
    { ratio: 3.98, level: level * 0.22, decay: decay * 0.3 },
    { ratio: 9.8, level: level * 0.07, decay: decay * 0.12 },
  ]
  return ring(tone, partials, 0.002, 0.4)
}

const bells = (tone: Tone) => {
  const level = 0.26 * tone.force
  const partials = [
    { ratio: 1, level, decay: 1.1 },
    { ratio: 2.76, level: level * 0.3, decay: 0.45 },
    { ratio: 5.4, level: level * 0.14, decay: 0.16 },
  ]
  return ring(tone, partials, 0.002, 1.2)
}

/** Many players at once, a little apart, that swell and fade. */
function strings({ frequency, seconds, force }: Tone): Float32Array {
  const release = 1.4
  const out = samplesFor(seconds + release)
  const next = dice(Math.round(frequency))
  for (const apart of [-5, -2, 2.5, 6]) {
    for (let n = 1; n <= 7 && frequency * n < 5000; n++) {
      const step = (TAU * frequency * n * 2 ** (apart / 1200)) / RATE
      const level = (0.05 * force) / n ** 1.5
      let phase = next() * TAU
      for (let i = 0; i < out.length; i++) out[i]! += level * Math.sin((phase += step))
    }
  }
  return shape(out, seconds, Math.min(0.9, seconds * 0.45), release)
}

function bass(tone: Tone): Float32Array {
  const { frequency, seconds, force } = tone
  const out = samplesFor(seconds + 0.12)
  for (let i = 0; i < out.length; i++) {
    const t = i / RATE
    const phase = TAU * frequency * t
    const warm =
      Math.sin(phase) + 0.35 * Math.exp(-t * 3) * Math.sin(2 * phase) + 0.12 * Math.exp(-t * 7) * Math.sin(3 * phase)
    out[i] = 0.5 * force * Math.exp(-t * 0.9) * warm
  }
  return shape(out, seconds, 0.008, 0.12)
}

function kick({ force }: Tone): Float32Array {
  const out = samplesFor(0.32)
  let phase = 0
  for (let i = 0; i < out.length; i++) {
    const t = i / RATE
    phase += (TAU * (46 + 95 * Math.exp(-t * 38))) / RATE
    out[i] = 0.8 * force * Math.exp(-t * 13) * Math.sin(phase)
  }
  return shape(out, 0.26, 0.001, 0.06)
}

/** Noise between two frequencies that dies away. */
function hiss(seconds: number, low: number, high: number, fall: number, seed: number): Float32Array {
  const out = samplesFor(seconds)
  const next = dice(seed)
  const [a, b] = [1 - Math.exp((-TAU * low) / RATE), 1 - Math.exp((-TAU * high) / RATE)]
  let [under, over, smooth] = [0, 0, 0]
  for (let i = 0; i < out.length; i++) {
    const noise = next() * 2 - 1
    over += (noise - over) * b
    smooth += (over - smooth) * b
    under += (smooth - under) * a
    out[i] = (smooth - under) * Math.exp((-i / RATE) * fall)
  }
  return out
}

const scaled = (out: Float32Array, level: number) => out.map(value => value * level)

const shaker = ({ force }: Tone) => shape(scaled(hiss(0.09, 5000, 11000, 45, 3), 0.55 * force), 0.05, 0.012, 0.04)
const hat = ({ force }: Tone) => scaled(hiss(0.06, 7000, 14000, 75, 5), 0.6 * force)
const brush = ({ force }: Tone) => shape(scaled(hiss(0.22, 900, 6500, 20, 7), 0.6 * force), 0.12, 0.006, 0.1)

/** A stick on the rim: a short knock. */
const rim = (tone: Tone) =>
  ring(
    { ...tone, frequency: 1 },
    [
      { ratio: 820, level: 0.22 * tone.force, decay: 0.018 },
      { ratio: 1710, level: 0.14 * tone.force, decay: 0.011 },
    ],
    0.0005,
    0.05,
  )

/** Several hands that don't quite meet. */
function clap({ force }: Tone): Float32Array {
  const out = samplesFor(0.25)
  for (const [n, delay] of [0, 0.011, 0.021].entries()) {
    const hand = hiss(0.2, 800, 4200, n === 2 ? 24 : 130, 11 + n)
    const from = Math.round(delay * RATE)
    for (let i = 0; i < hand.length && from + i < out.length; i++) out[from + i]! += hand[i]! * 0.55 * force
  }
  return out
}

export const instruments = {
  piano,
  electricPiano,
  guitar,
  zither,
  marimba,
  bells,
  strings,
  bass,
  kick,
  shaker,
  hat,
  brush,
  rim,
  clap,
}
export type Instrument = keyof typeof instruments
