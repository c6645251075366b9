import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { ffmpeg } from '../../base/media.ts'
import { Impossible } from './worker.ts'

/** Any sound file as one channel of samples from -1 to 1. */
export function samplesOf(file: string, rate: number, seconds?: number): Promise<Float32Array> {
  const length = seconds ? ['-t', `${seconds}`] : []
  const args = ['-v', 'error', '-i', file, ...length, '-ac', '1', '-ar', `${rate}`, '-f', 'f32le', '-']
  const options = { encoding: 'buffer', maxBuffer: 2 ** 30, windowsHide: true } as const
  return new Promise((resolve, reject) =>
    execFile(ffmpeg, args, options, (error, { buffer, byteOffset, length }) => {
      if (!error) resolve(new Float32Array(buffer.slice(byteOffset, byteOffset + length)))
      // A number is FFmpeg's own word, anything else happened to it.
      else reject(typeof error.code === 'number' ? new Impossible('音频文件无法读取', { cause: error }) : error)
    }),
  )
}

export async function writeWav(file: string, samples: Float32Array, rate: number): Promise<void> {
  const wav = Buffer.alloc(44 + 2 * samples.length)
  wav.write('RIFF')
  wav.writeUInt32LE(wav.length - 8, 4)
  wav.write('WAVEfmt ', 8)
  wav.writeUInt32LE(16, 16)
  wav.writeUInt16LE(1, 20) // whole numbers
  wav.writeUInt16LE(1, 22) // one channel
  wav.writeUInt32LE(rate, 24)
  wav.writeUInt32LE(2 * rate, 28)
  wav.writeUInt16LE(2, 32)
  wav.writeUInt16LE(16, 34)
  wav.write('data', 36)
  wav.writeUInt32LE(2 * samples.length, 40)
  samples.forEach((sample, i) => {
    wav.writeInt16LE(Math.round(32_767 * Math.max(-1, Math.min(1, sample))), 44 + 2 * i)
  })
  await writeFile(file, wav)
}
