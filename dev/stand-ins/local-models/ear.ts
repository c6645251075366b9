import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeOnnx } from './onnx.ts'
import { SIZE, spectrum } from './spectrum.ts'

// An ear for the few dozen characters of the voice: it tells how far what is heard from each moment on is from the
// recording of every character. Its network has the inputs, outputs and facts of a large model.

const [RATE, STEP, FRAME, BANDS] = [16_000, 160, 400, 80]
const mel = (frequency: number) => 1127 * Math.log(1 + frequency / 700)
const QUIET = -3 // what is less loud doesn't count
const [LOWEST, HIGHEST] = [mel(20), mel(RATE / 2)]

/** What the engine makes of a frame before a model sees it: how loud each band is. */
function bands(samples: Float32Array): Float32Array {
  const mean = samples.reduce((a, b) => a + b, 0) / FRAME
  const even = samples.map(sample => sample - mean)
  const frame = even.map(
    (sample, i) =>
      (sample - 0.97 * even[Math.max(0, i - 1)]!) * (0.54 - 0.46 * Math.cos((2 * Math.PI * i) / (FRAME - 1))),
  )
  const { real, imaginary } = spectrum(frame)
  const width = (HIGHEST - LOWEST) / (BANDS + 1)
  const sums = new Float32Array(BANDS)
  for (let bin = 0; bin < SIZE / 2; bin++) {
    const place = (mel((bin * RATE) / SIZE) - LOWEST) / width
    for (const band of [Math.floor(place) - 1, Math.floor(place)])
      if (band >= 0 && band < BANDS)
        sums[band]! += (real[bin]! ** 2 + imaginary[bin]! ** 2) * (1 - Math.abs(place - band - 1))
  }
  return sums.map(sum => Math.max(Math.log(sum), QUIET))
}

const HEAD = ['<|zh|>', '<|NEUTRAL|>', '<|Speech|>', '<|woitn|>'] // what such models tell before the text

/** `sound` holds the characters one after the other, all equally long, at 16 kHz. */
export function makeEar(folder: string, characters: string[], sound: Float32Array): void {
  const length = sound.length / characters.length
  const frames = Math.floor((0.75 * length - FRAME) / STEP) // a character's end may be cut off
  const recordings = characters.map((_, n) =>
    Array.from({ length: frames }, (_, k) => {
      const at = n * length + k * STEP
      return bands(sound.slice(at, at + FRAME))
    }),
  )
  const distance = (a: Float32Array[], b: Float32Array[]) =>
    a.reduce((sum, frame, k) => sum + frame.reduce((all, band, i) => all + (band - b[k]![i]!) ** 2, 0), 0)
  const nearest = Math.min(...recordings.flatMap((a, i) => recordings.slice(0, i).map(b => distance(a, b))))

  // distance² = heard² - 2 × heard × recording + recording²; the first is the same for all but for silence.
  const tokens = ['<blank>', ...HEAD, ...characters]
  const weights = new Float32Array(tokens.length * BANDS * frames)
  const offsets = new Float32Array(tokens.length).fill(-1e9)
  recordings.forEach((recording, n) => {
    const token = 1 + HEAD.length + n
    offsets[token] = 0
    recording.forEach((frame, k) => {
      frame.forEach((band, i) => {
        weights[(token * BANDS + i) * frames + k] = 2 * band
        offsets[token]! -= band ** 2
      })
    })
  })
  const head = new Float32Array(HEAD.length * tokens.length)
  HEAD.forEach((_, i) => {
    head[i * tokens.length + 1 + i] = 1
  })
  const silent = new Float32Array(tokens.length)
  silent[0] = 1

  writeOnnx(join(folder, 'model.onnx'), {
    inputs: {
      x: ['float', [1, 'T', BANDS]],
      x_length: ['int32', [1]],
      language: ['int32', [1]],
      text_norm: ['int32', [1]],
    },
    outputs: { logits: ['float', [1, 'L', tokens.length]] },
    constants: {
      quiet: { shape: [1], values: [QUIET] },
      weights: { shape: [tokens.length, BANDS, frames], values: weights },
      offsets: { shape: [tokens.length], values: offsets },
      all: { shape: [1, BANDS, frames], values: new Float32Array(BANDS * frames).fill(1) },
      limit: { shape: [1], values: [-0.6 * nearest] },
      silent: { shape: [1, tokens.length, 1], values: silent },
      head: { shape: [1, HEAD.length, tokens.length], values: head },
      blank: { shape: [1, tokens.length, 1], values: silent.map(value => value * 1e9) },
    },
    steps: [
      ['Max', ['x', 'quiet'], ['loud']],
      ['Transpose', ['loud'], ['heard'], { perm: [0, 2, 1] }],
      ['Conv', ['heard', 'weights', 'offsets'], ['alike'], { pads: [0, frames - 1] }],
      ['Mul', ['heard', 'heard'], ['squares']],
      ['Conv', ['squares', 'all', 'limit'], ['strange'], { pads: [0, frames - 1] }],
      ['Mul', ['strange', 'silent'], ['silence']],
      ['Add', ['alike', 'blank'], ['words']],
      ['Add', ['words', 'silence'], ['likely']],
      ['Transpose', ['likely'], ['text'], { perm: [0, 2, 1] }],
      ['Concat', ['head', 'text'], ['logits'], { axis: 1 }],
    ],
    facts: {
      comment: 'hears one voice',
      vocab_size: tokens.length,
      blank_id: 0,
      lfr_window_size: 1,
      lfr_window_shift: 1,
      normalize_samples: 1,
      with_itn: 14,
      without_itn: 15,
      lang_auto: 0,
      lang_zh: 3,
      lang_en: 4,
      lang_yue: 7,
      lang_ja: 11,
      lang_ko: 12,
      neg_mean: Array(BANDS).fill(0).join(','),
      inv_stddev: Array(BANDS).fill(1).join(','),
    },
  })
  writeFileSync(join(folder, 'tokens.txt'), tokens.map((token, i) => `${token} ${i}\n`).join(''))
}
