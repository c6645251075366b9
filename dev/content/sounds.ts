import { hash } from '../../src/desktop/base/digest.ts'
import { ffmpeg } from '../../src/desktop/base/media.ts'
import type { SoundEffectEntry } from '../../src/shared/library/catalog.ts'
import { describe, emptyFolder, inResources, writeJson } from './files.ts'
import { effects } from './music/effects.ts'
import { RATE } from './music/instruments.ts'
import { run } from './presenters/run.ts'
import { samples, wav } from './presenters/voice/wav.ts'

/** Makes every sound effect and writes down where its loudest moment lies in the finished file. */
export async function makeSounds(): Promise<void> {
  emptyFolder('sfx')
  const list: SoundEffectEntry[] = []
  for (const { sourceId, name, category, sound } of effects) {
    const id = `sfx-${hash(sourceId).slice(0, 16)}`
    const file = inResources('sfx', `${id}.mp3`)
    const encode = ['-v', 'error', '-i', '-', '-b:a', '128k', '-map_metadata', '-1', file]
    await run(ffmpeg, encode, wav(levelled(sound()), { rate: RATE }))
    const heard = samples(await run(ffmpeg, ['-v', 'error', '-i', file, '-f', 's16le', '-']))
    const duration = round(heard.length / RATE)
    list.push({ id, ...describe(file), sourceId, name, category, duration, peakTime: loudest(heard) })
  }
  writeJson(list, 'sfx', 'catalog.json')
}

const round = (seconds: number) => Math.round(seconds * 1000) / 1000

/** As loud as it can be without being cut, and silent where it ends. */
function levelled(sound: Float32Array): Int16Array {
  const peak = sound.reduce((most, value) => Math.max(most, Math.abs(value)), 0)
  const fade = RATE * 0.01
  return Int16Array.from(sound, (value, i) => (27000 * value * Math.min(1, (sound.length - i) / fade)) / peak)
}

/** The middle of the loudest 10 ms. */
function loudest(pcm: Int16Array): number {
  const size = RATE / 100
  let sum = 0
  let most = 0
  let at = 0
  for (let i = 0; i < pcm.length; i++) {
    sum += pcm[i]! ** 2 - (pcm[i - size] ?? 0) ** 2
    if (sum > most) [most, at] = [sum, i]
  }
  return round(Math.max(0, at - size / 2) / RATE)
}
