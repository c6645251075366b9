import { type Instrument, instruments, RATE } from './instruments.ts'

/** A note of a piece; times in seconds. */
export interface Note {
  instrument: Instrument
  at: number
  seconds: number
  pitch: number // as MIDI counts: 60 is the middle C
  force: number
}

export interface Stereo {
  left: Float32Array
  right: Float32Array
}

/** Loudness, place between left (-1) and right, and how much of it reaches the room. */
const desk: Record<Instrument, { level: number; pan: number; room: number }> = {
  piano: { level: 0.3, pan: -0.08, room: 0.3 },
  electricPiano: { level: 0.24, pan: 0.1, room: 0.24 },
  guitar: { level: 0.42, pan: 0.3, room: 0.2 },
  zither: { level: 0.4, pan: -0.15, room: 0.34 },
  marimba: { level: 0.32, pan: -0.3, room: 0.26 },
  bells: { level: 0.34, pan: 0.35, room: 0.45 },
  strings: { level: 0.13, pan: 0, room: 0.5 },
  bass: { level: 0.36, pan: 0, room: 0.02 },
  kick: { level: 0.5, pan: 0, room: 0.03 },
  shaker: { level: 0.14, pan: 0.4, room: 0.1 },
  hat: { level: 0.09, pan: -0.35, room: 0.08 },
  brush: { level: 0.2, pan: 0.08, room: 0.2 },
  rim: { level: 0.24, pan: 0.2, room: 0.2 },
  clap: { level: 0.3, pan: -0.05, room: 0.25 },
}

const stereo = (length: number): Stereo => ({ left: new Float32Array(length), right: new Float32Array(length) })

/**
 * Plays notes into `seconds` of sound. What rings on after the end of a loop sounds at its beginning, so that it can
 * be played again and again; any other piece ends by itself.
 */
export function mix(notes: Note[], seconds: number, loop: boolean): Stereo {
  const length = Math.round(seconds * RATE)
  const dry = stereo(length)
  const send = stereo(length)
  const played = new Map<string, Float32Array>()
  for (const { instrument, at, seconds: held, pitch, force } of notes) {
    const rounded = Math.round(force * 12) / 12
    const key = `${instrument} ${pitch} ${held.toFixed(2)} ${rounded}`
    let sound = played.get(key)
    if (!sound) {
      const frequency = 440 * 2 ** ((pitch - 69) / 12)
      sound = toForce(instruments[instrument]({ frequency, seconds: held, force: rounded }), rounded)
      played.set(key, sound)
    }
    const { level, pan, room } = desk[instrument]
    const angle = ((pan + 1) * Math.PI) / 4
    const [left, right] = [level * Math.cos(angle), level * Math.sin(angle)]
    let to = Math.round(at * RATE)
    for (const value of sound) {
      if (to >= length) {
        if (!loop) break
        to -= length
      }
      dry.left[to]! += value * left
      dry.right[to]! += value * right
      send.left[to]! += value * left * room
      send.right[to]! += value * right * room
      to++
    }
  }
  for (const side of ['left', 'right'] as const) {
    const wet = hall(send[side], side === 'left' ? 0 : 23, loop)
    for (let i = 0; i < length; i++) dry[side][i]! += wet[i]!
  }
  return dry
}

/** High or low, struck or bowed: notes of one force are equally loud at their loudest. */
function toForce(sound: Float32Array, force: number): Float32Array {
  const size = RATE / 10
  let power = 1e-9
  for (let from = 0; from < sound.length; from += size) {
    let sum = 0
    for (const value of sound.subarray(from, from + size)) sum += value * value
    power = Math.max(power, sum / size)
  }
  const gain = (0.3 * force) / Math.sqrt(power)
  return sound.map(value => value * gain)
}

/** The echo of a hall: parallel loops of different length, then two that blur them. */
function hall(input: Float32Array, spread: number, loop: boolean): Float32Array {
  const out = new Float32Array(input.length)
  const combs = [1557, 1617, 1491, 1422, 1277, 1356].map(size => ({
    memory: new Float32Array(size + spread),
    at: 0,
    soft: 0,
  }))
  const blurs = [556, 225].map(size => ({ memory: new Float32Array(size + spread), at: 0 }))
  // A loop is heard twice, so that its beginning holds the echo of its end.
  for (let pass = loop ? 0 : 1; pass < 2; pass++) {
    for (let i = 0; i < input.length; i++) {
      let sum = 0
      for (const comb of combs) {
        const { memory, at } = comb
        const heard = memory[at]!
        sum += heard
        comb.soft += (heard - comb.soft) * 0.62
        memory[at] = input[i]! + comb.soft * 0.84
        comb.at = at + 1 === memory.length ? 0 : at + 1
      }
      for (const blur of blurs) {
        const { memory, at } = blur
        const heard = memory[at]!
        memory[at] = sum + heard * 0.5
        sum = heard - sum
        blur.at = at + 1 === memory.length ? 0 : at + 1
      }
      out[i] = sum * 0.22
    }
  }
  return out
}
