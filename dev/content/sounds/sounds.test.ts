import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ffmpeg } from '../../../src/desktop/base/media.ts'
import { shipped, soundEffects } from '../../../src/desktop/base/resources.ts'
import { run } from '../presenters/run.ts'
import { RATE } from './kit.ts'
import { loudnessOf } from './master.ts'
import { loudness } from './recipes/index.ts'

const PAUSE = 0.3 // seconds between two sounds, so that one decoder hears them all

const decibels = (sound: Float32Array) =>
  20 * Math.log10(sound.reduce((most, value) => Math.max(most, Math.abs(value)), 1e-6))

test('every shipped effect is as loud as its kind, and begins and ends without a click', async () => {
  const effects = soundEffects()
  const inputs = effects.flatMap(({ file }) => ['-i', shipped('sfx', file)])
  const padded = effects.map(({ duration }, i) => `[${i}]apad=whole_dur=${duration + PAUSE}[a${i}]`)
  const all = effects.map((_, i) => `[a${i}]`).join('')
  const graph = `${padded.join(';')};${all}concat=n=${effects.length}:v=0:a=1[out]`
  const decode = ['-filter_complex', graph, '-map', '[out]', '-f', 'f32le', '-ac', '2', '-ar', `${RATE}`, '-']
  const heard = new Float32Array(new Uint8Array(await run(ffmpeg, ['-v', 'error', ...inputs, ...decode])).buffer)
  let at = 0
  for (const { name, category, duration } of effects) {
    const frames = Math.round(duration * RATE)
    const stereo = heard.subarray(at * 2, (at + frames) * 2)
    at += Math.round((duration + PAUSE) * RATE)
    const [left, right] = [0, 1].map(side => stereo.filter((_, i) => i % 2 === side)) as [Float32Array, Float32Array]
    const mid = left.map((value, i) => (value + right[i]!) / 2)
    const side = left.map((value, i) => (value - right[i]!) / 2)
    const peak = decibels(stereo)
    const off = loudnessOf({ mid, side }) - loudness[category]!
    // The shortest ones reach the top before they are as loud.
    assert.ok(off < 1 && off > -2.5, `${name}: ${off.toFixed(1)} dB off`)
    assert.ok(peak < -0.3, `${name}: peak at ${peak.toFixed(1)} dB`)
    assert.ok(decibels(mid.subarray(0, 8)) - peak < -35, `${name} begins with a click`)
    assert.ok(decibels(mid.subarray(-40)) - peak < -40, `${name} ends with a click`)
  }
})
