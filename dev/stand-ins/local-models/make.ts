import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import load from '@echogarden/espeak-ng-emscripten'
import { samplesOf, writeWav } from '../../../src/desktop/local/workers/sound.ts'
import { ANSWER, makeChatModel } from './chat.ts'
import { makeEar } from './ear.ts'
import { makeEyes } from './eyes.ts'
import { makeVoice } from './voice.ts'

// Small models of our own, which take the places of large ones: the engines that run them are the real ones.

const LENGTH = 0.26 // seconds to a character

/** The characters spoken one after the other, each as long as any other. */
async function record(characters: string[], file: string): Promise<void> {
  const rate = 22_050
  const length = LENGTH * rate
  const speaker = new (await load()).eSpeakNGWorker()
  speaker.set_voice('cmn')
  speaker.set_rate(260)
  const all = new Float32Array(length * characters.length)
  for (const [n, character] of characters.entries()) {
    const heard: number[] = []
    speaker.synthesize(character, pcm => {
      for (const sample of new Int16Array(pcm)) heard.push(sample / 32_768)
      return false
    })
    const start = heard.findIndex(sample => Math.abs(sample) > 0.01)
    for (let i = 0; i < length; i++)
      all[n * length + i] = (heard[start + i] ?? 0) * Math.min(1, i / 50, (length - i) / 600)
  }
  await writeWav(file, all, rate)
}

export async function makeModels(folder: string): Promise<void> {
  const characters = [...new Set(ANSWER.match(/\p{Script=Han}/gu))]
  const [voice, ear] = ['voice', 'ear'].map(name => join(folder, name)) as [string, string]
  for (const path of [voice, ear]) mkdirSync(path, { recursive: true })
  makeChatModel(join(folder, 'chat.gguf'))
  makeEyes(join(folder, 'eyes.gguf'))
  const recording = join(folder, 'reference.wav') // also what the voice is asked to sound like
  await record(characters, recording)
  makeVoice(voice, characters, await samplesOf(recording, 24_000))
  makeEar(ear, characters, await samplesOf(recording, 16_000))
}
