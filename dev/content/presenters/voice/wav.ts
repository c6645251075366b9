import { ffmpeg } from '../../../../src/desktop/base/media.ts'
import { run } from '../run.ts'

/** Samples a second of every speech here. */
export const RATE = 24000

/** A WAV file of 16-bit samples. */
export function wav(pcm: Int16Array, { rate = RATE, channels = 1 } = {}): Buffer {
  const head = Buffer.alloc(44)
  head.write('RIFF')
  head.writeUInt32LE(36 + pcm.byteLength, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(channels, 22)
  head.writeUInt32LE(rate, 24)
  head.writeUInt32LE(rate * channels * 2, 28)
  head.writeUInt16LE(channels * 2, 32)
  head.writeUInt16LE(16, 34)
  head.write('data', 36)
  head.writeUInt32LE(pcm.byteLength, 40)
  return Buffer.concat([head, Buffer.from(pcm.buffer, pcm.byteOffset, pcm.byteLength)])
}

export const samples = (raw: Buffer) => new Int16Array(raw.buffer.slice(raw.byteOffset, raw.byteOffset + raw.length))

/** The sound of any media file, given by its path or its bytes. */
export async function listenTo(sound: string | Uint8Array): Promise<Int16Array> {
  const [from, input] = typeof sound === 'string' ? [sound, undefined] : ['-', sound]
  return samples(
    await run(ffmpeg, ['-v', 'error', '-i', from, '-ac', '1', '-ar', `${RATE}`, '-f', 's16le', '-'], input),
  )
}
