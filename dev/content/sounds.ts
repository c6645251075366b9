import { rmSync, writeFileSync } from 'node:fs'
import { hash } from '../../src/desktop/base/digest.ts'
import { ffmpeg } from '../../src/desktop/base/media.ts'
import type { SoundEffectEntry } from '../../src/shared/library/catalog.ts'
import { describe, emptyFolder, inResources, writeJson } from './files.ts'
import { run } from './presenters/run.ts'
import { RATE } from './sounds/kit.ts'
import { master } from './sounds/master.ts'
import { effects, loudness } from './sounds/recipes/index.ts'
import type { Sound } from './sounds/space.ts'

/** Makes every sound effect and the list of them, with the moment at which each is loudest. */
export async function makeSounds(): Promise<void> {
  emptyFolder('sfx')
  const made = effects.map(({ sourceId, name, category, sound }) => {
    const id = `sfx-${hash(sourceId).slice(0, 16)}`
    const mastered = master(sound(), loudness[category]!)
    writeFileSync(inResources('sfx', `${id}.raw`), interleaved(mastered))
    const { mid } = mastered
    return { id, sourceId, name, category, duration: round(mid.length / RATE), peakTime: round(loudestMoment(mid)) }
  })
  // One call for all: starting FFmpeg takes longer than encoding a short sound.
  const raw = ['-f', 'f32le', '-ar', `${RATE}`, '-ac', '2']
  const inputs = made.flatMap(({ id }) => [...raw, '-i', inResources('sfx', `${id}.raw`)])
  const encode = ['-c:a', 'libmp3lame', '-q:a', '5', '-map_metadata', '-1']
  const outputs = made.flatMap(({ id }, i) => ['-map', `${i}`, ...encode, inResources('sfx', `${id}.mp3`)])
  await run(ffmpeg, ['-v', 'error', ...inputs, ...outputs])
  const list = made.map(({ id, ...about }): SoundEffectEntry => {
    rmSync(inResources('sfx', `${id}.raw`))
    return { id, ...describe(inResources('sfx', `${id}.mp3`)), ...about }
  })
  writeJson(list, 'sfx', 'catalog.json')
}

const round = (seconds: number) => Math.round(seconds * 1000) / 1000

function interleaved({ mid, side }: Sound): Uint8Array {
  const out = new Float32Array(mid.length * 2)
  for (let i = 0; i < mid.length; i++) {
    out[i * 2] = mid[i]! + side[i]!
    out[i * 2 + 1] = mid[i]! - side[i]!
  }
  return new Uint8Array(out.buffer)
}

/** The middle of the loudest 10 ms. */
function loudestMoment(samples: Float32Array): number {
  const size = RATE / 100
  let [sum, most, at] = [0, 0, 0]
  for (let i = 0; i < samples.length; i++) {
    sum += samples[i]! ** 2 - (samples[i - size] ?? 0) ** 2
    if (sum > most) [most, at] = [sum, i]
  }
  return Math.max(0, at - size / 2) / RATE
}
