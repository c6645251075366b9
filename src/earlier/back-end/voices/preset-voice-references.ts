import { readFile } from 'node:fs/promises'
import { hash } from '../../../desktop/base/digest.ts'
import { presets } from '../../shared/preset-voices.ts'
import { isDigest, isRecording, type ListedFile, plainFile, readManifest } from './voice-files.ts'

// Recordings of the offered preset voices, for a service that speaks only by imitation.

interface Manifest {
  version?: number
  voices?: (ListedFile & { id: string; duration: number })[]
}

/** The recording of a preset voice in Base64. Its form is checked to the last byte: it is sent as it is. */
export async function reference(id: string, root: string): Promise<string> {
  if (!presets.some(voice => voice.id === id)) throw new Error('内置音色无效，请重新选择')
  const recording = await read(id, root).catch(() => undefined)
  if (!recording) throw new Error('此内置音色参考音频未安装或校验失败，请重新安装完整版本')
  return recording.toString('base64')
}

export const available = (id: string, root: string): Promise<boolean> =>
  reference(id, root).then(
    () => true,
    () => false,
  )

async function read(id: string, root: string): Promise<Buffer | undefined> {
  const { version, voices = [] } = (await readManifest<Manifest>(root)) ?? {}
  const [listed, ...others] = voices.filter(voice => voice.id === id)
  if (version !== 1 || voices.length > presets.length || !listed || others.length) return undefined
  const { file: name, bytes, sha256, duration } = listed
  const isListed = name === `${hash(id)}.wav` && bytes >= 44 && bytes <= 1_000_000 && isDigest(sha256)
  const file = isListed ? await plainFile(root, name) : undefined
  if (!file || !(await isRecording(file, listed))) return undefined
  const content = await readFile(file)
  const seconds = waveSeconds(content)
  return seconds >= 8 && seconds <= 10 && Math.abs(seconds - duration) <= 0.01 ? content : undefined
}

const RATE = 16_000

/** The length of a plain recording of 16 kHz, one channel and 16 bits; not a number for any other file. */
export function waveSeconds(content: Buffer): number {
  if (content.readUInt32LE(4) !== content.length - 8) return Number.NaN
  const chunks: [name: string, data: Buffer][] = []
  let at = 12
  while (at + 8 <= content.length) {
    const size = content.readUInt32LE(at + 4)
    if (size > content.length - at - 8) return Number.NaN
    chunks.push([content.toString('latin1', at, at + 4), content.subarray(at + 8, at + 8 + size)])
    at += 8 + size + (size % 2)
  }
  const [format, ...formats] = chunks.filter(([name]) => name === 'fmt ')
  const [data, ...more] = chunks.filter(([name]) => name === 'data')
  if (at !== content.length || !format || formats.length || !data || more.length || format[1].length < 16)
    return Number.NaN
  const fields = [0, 2, 12, 14].map(offset => format[1].readUInt16LE(offset))
  const isPlain = fields.join() === '1,1,2,16' && format[1].readUInt32LE(4) === RATE
  return isPlain && format[1].readUInt32LE(8) === RATE * 2 && data[1].length % 2 === 0
    ? data[1].length / (RATE * 2)
    : Number.NaN
}
