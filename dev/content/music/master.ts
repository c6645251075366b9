import { ffmpeg } from '../../../src/desktop/base/media.ts'
import { run } from '../presenters/run.ts'
import { wav } from '../presenters/voice/wav.ts'
import { RATE } from './instruments.ts'
import type { Stereo } from './mix.ts'

const LOUDNESS = -17 // LUFS, as loud as the voices

/** Brings a mix to the usual loudness; peaks are rounded off instead of cut. */
export async function master({ left, right }: Stereo): Promise<Buffer> {
  const gain = 10 ** ((LOUDNESS - (await loudness(file({ left, right }, 0.25))) + 20 * Math.log10(0.25)) / 20)
  return file({ left, right }, gain)
}

function file({ left, right }: Stereo, gain: number): Buffer {
  const pcm = new Int16Array(left.length * 2)
  for (let i = 0; i < left.length; i++) {
    pcm[i * 2] = 32767 * rounded(left[i]! * gain)
    pcm[i * 2 + 1] = 32767 * rounded(right[i]! * gain)
  }
  return wav(pcm, { rate: RATE, channels: 2 })
}

const KNEE = 0.55
const TOP = 0.84
const rounded = (x: number) => {
  const over = Math.abs(x) - KNEE
  return over < 0 ? x : Math.sign(x) * (KNEE + (TOP - KNEE) * Math.tanh(over / (TOP - KNEE)))
}

/** Loudness of a sound in LUFS. */
async function loudness(sound: Buffer): Promise<number> {
  const report = 'ebur128=metadata=1,ametadata=print:key=lavfi.r128.I:file=-'
  const seen = await run(ffmpeg, ['-v', 'error', '-i', '-', '-af', report, '-f', 'null', '-'], sound)
  return Number(seen.toString().trim().split('=').at(-1))
}
