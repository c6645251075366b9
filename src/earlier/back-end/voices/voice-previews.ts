import { existsSync, statSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { presetVoices } from '../../shared/preset-voices.ts'
import { isDigest, isRecording, type ListedFile, plainFile, readManifest } from './voice-files.ts'

// How a voice sounds, as a file that can be played without a call to any service.

/** What every preview says. */
export const voicePreviewPhrase = '您好，欢迎使用星鹿AI混剪'

interface Manifest {
  phrase?: string
  voices?: (ListedFile & { id: string })[]
}

/** The preview of a preset voice, once it is found as it was installed. */
export async function verifiedPreset(directory: string, id: string): Promise<string> {
  const listed = (await previews(directory)).find(voice => voice.id === id)
  if (!listed) throw new Error('此音色未安装本地试听音频，请重新安装完整版本')
  const file = await plainFile(directory, listed.file)
  if (!file || statSync(file).size !== listed.bytes) throw new Error('内置音色试听文件丢失或已变更，请重新安装完整版本')
  if (!(await isRecording(file, listed))) throw new Error('内置音色试听文件校验失败，请重新安装完整版本')
  return file
}

async function previews(directory: string): Promise<(ListedFile & { id: string })[]> {
  const manifest = await readManifest<Manifest>(directory).catch(() => {
    throw new Error('内置音色试听清单无法读取，请重新安装完整版本')
  })
  if (!manifest) throw new Error('内置音色试听文件未安装，请重新安装完整版本')
  const { phrase, voices } = manifest
  const isListed = ({ id, file, bytes, sha256 }: ListedFile & { id: string }) =>
    presetVoices.some(voice => voice.id === id) &&
    Number.isInteger(bytes) &&
    bytes >= 12 &&
    bytes <= 25 << 20 &&
    isDigest(sha256) &&
    /^[0-9a-f]{64}\.wav$/.test(file)
  const isValid =
    phrase === voicePreviewPhrase &&
    Array.isArray(voices) &&
    voices.every(isListed) &&
    new Set(voices.map(({ id }) => id)).size === voices.length
  if (!isValid) throw new Error('内置音色试听清单无效，请重新安装完整版本')
  return voices
}

type Find = (voiceId: string) => string | undefined | Promise<string | undefined>

interface Sources {
  presetDirectory: string
  userVoices?: { previewFile: Find }
  localVoices?: Find | { previewFile: Find }
}

const USER_VOICE = /^user-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/** The preview of any voice: a user's own, a preset one, or one that this machine speaks. */
export async function resolveVoicePreview(voiceId: string, sources: Sources): Promise<string | undefined> {
  const { presetDirectory, userVoices, localVoices } = sources
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  const isSafe = typeof voiceId === 'string' && /^[^\u0000-\u001f\u007f/\\]{1,160}$/.test(voiceId)
  if (!isSafe || (voiceId.startsWith('user-') && !USER_VOICE.test(voiceId))) throw new Error('音色试听标识无效')
  if (USER_VOICE.test(voiceId)) {
    if (!userVoices) throw new Error('自己的音色库尚未就绪')
    return userVoices.previewFile(voiceId)
  }
  if (presetVoices.some(({ id }) => id === voiceId)) return verifiedPreset(presetDirectory, voiceId)
  const find = typeof localVoices === 'function' ? localVoices : localVoices?.previewFile
  const file = await find?.(voiceId)
  if (!file || !isAbsolute(file) || !existsSync(file) || !statSync(file).size)
    throw new Error('此音色未安装本地试听音频')
  return file
}
