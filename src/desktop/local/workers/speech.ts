import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sherpa from 'sherpa-onnx-node'
import { replaceFile } from '../../base/files.ts'
import type { TtsJobRequest } from '../types.ts'
import { hear, loadEar } from './hearing.ts'
import { samplesOf, writeWav } from './sound.ts'
import { Impossible, worker } from './worker.ts'

const RATE = 24_000
const REFERENCE = 8 // seconds of a recording that tell enough of its voice
const PASSAGE = 60 // characters that are spoken at once: of longer ones the engine loses words

async function loadVoice(folder: string) {
  const named = (names: string[]) =>
    Object.fromEntries(names.map(name => [name.slice(0, name.indexOf('.')), join(folder, name)]))
  return sherpa.OfflineTts.createAsync({
    model: {
      zipvoice: named(['tokens.txt', 'lexicon.txt', 'encoder.onnx', 'decoder.onnx', 'vocoder.onnx']),
      numThreads: 4,
    },
  })
}

/** What a recording says, which the voice has to know; it is heard once. */
async function wordsOf({ referenceAudio, referenceTextCacheFile }: TtsJobRequest, ear: string): Promise<string> {
  const known = await readFile(referenceTextCacheFile, 'utf8').catch(() => '')
  if (known) return known
  const text = (await hear(await loadEar(ear), referenceAudio, REFERENCE)).map(heard => heard.text).join('')
  if (!text) throw new Impossible('参考音频里没有听清人声，请换一段录音')
  await replaceFile(referenceTextCacheFile, text)
  return text
}

const sentences = /[^。！？!?\n]+[。！？!?\n]*/g
const clauses = /[^，,；;、：:]+[，,；;、：:]*/g

/** The text in pieces that are spoken well at once: whole sentences, if they aren't endless. */
function passages(text: string): string[] {
  const out = ['']
  const pieces = (text.match(sentences) ?? []).flatMap(one =>
    one.length > PASSAGE ? (one.match(clauses) ?? []) : [one],
  )
  for (const piece of pieces)
    if (out.at(-1)!.length + piece.length > PASSAGE) out.push(piece)
    else out[out.length - 1] += piece
  return out.filter(passage => /[\p{L}\p{N}]/u.test(passage))
}

await worker('tts', {
  load: async ({ voice, ear }) => ({ voice: await loadVoice(voice!), ear: ear! }),
  async make({ voice, ear }, request: TtsJobRequest, file) {
    const generationConfig = {
      referenceAudio: await samplesOf(request.referenceAudio, RATE, REFERENCE),
      referenceSampleRate: RATE,
      referenceText: await wordsOf(request, ear),
      numSteps: 4,
    }
    const spoken: Float32Array[] = []
    for (const text of passages(request.text))
      spoken.push((await voice.generateAsync({ text, generationConfig })).samples)
    const samples = new Float32Array(spoken.reduce((length, part) => length + part.length, 0))
    let at = 0
    for (const part of spoken) {
      samples.set(part, at)
      at += part.length
    }
    if (!samples.length) throw new Impossible('文案里没有可以朗读的文字')
    await writeWav(file, samples, voice.sampleRate)
  },
})
