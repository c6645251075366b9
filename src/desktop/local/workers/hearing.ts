import { join } from 'node:path'
import sherpa from 'sherpa-onnx-node'
import { samplesOf } from './sound.ts'

const RATE = 16_000
const LONGEST = 25 // seconds that the model hears at once
const AROUND = RATE / 2 // samples
const [SAME, SYLLABLE] = [0.1, 0.35] // seconds between two characters at least, and that one lasts at most

/** A character or word and when it is heard, in seconds. */
export interface Heard {
  text: string
  start: number
  end: number
}

const [STEP, LENGTH] = [0.05 * RATE, 0.3 * RATE] // of a pause that is looked for; many a word has a shorter one within

/** Where long sounds are cut: in the quietest pauses. */
function* cuts(samples: Float32Array): Generator<number> {
  const loudness = (at: number) => samples.subarray(at, at + LENGTH).reduce((sum, sample) => sum + sample * sample, 0)
  let start = 0
  while (samples.length - start > LONGEST * RATE) {
    let least = Number.POSITIVE_INFINITY
    for (let at = start + 0.6 * LONGEST * RATE, end = start + LONGEST * RATE; at < end; at += STEP) {
      const loud = loudness(at)
      if (loud < least) [least, start] = [loud, at + LENGTH / 2]
    }
    yield start
  }
  yield samples.length
}

export type Ear = Awaited<ReturnType<typeof loadEar>>

export const loadEar = (folder: string) =>
  sherpa.OfflineRecognizer.createAsync({
    featConfig: { sampleRate: RATE, featureDim: 80 },
    modelConfig: {
      senseVoice: { model: join(folder, 'model.onnx'), language: 'zh', useInverseTextNormalization: 1 },
      tokens: join(folder, 'tokens.txt'),
      numThreads: 2,
    },
  })

export async function hear(ear: Ear, file: string, seconds?: number): Promise<Heard[]> {
  const samples = await samplesOf(file, RATE, seconds)
  const heard: Heard[] = []
  let from = 0
  for (const to of cuts(samples)) {
    // Whoever speaks without a pause is heard beyond both cuts; what the piece before has told isn't told again.
    const told = heard.length ? heard.at(-1)!.start + SAME : -1
    const begin = Math.max(0, from - AROUND)
    const stream = ear.createStream()
    stream.acceptWaveform({ sampleRate: RATE, samples: samples.subarray(begin, to + AROUND) })
    const { tokens, timestamps } = await ear.decodeAsync(stream)
    const times = timestamps.map(time => time + begin / RATE)
    tokens.forEach((text, i) => {
      const start = times[i]!
      if (start < told || start >= to / RATE) return
      const next = times[i + 1] ?? Number.POSITIVE_INFINITY
      heard.push({ text, start, end: Math.max(start + 0.01, Math.min(next, start + SYLLABLE)) })
    })
    from = to
  }
  return heard
}
