import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hash } from '../../../desktop/base/digest.ts'
import { renameSync, rmSync } from '../../../desktop/base/files.ts'
import { ffmpeg } from '../../../desktop/base/media.ts'
import type { ProjectStorage } from '../../../desktop/works/folders/project-storage.ts'
import { execute, probe } from '../../../desktop/works/media.ts'
import { bailianVoices } from '../../shared/bailian-voices.ts'
import { presets, presetVoices } from '../../shared/preset-voices.ts'
import { available, reference } from '../voices/preset-voice-references.ts'
import { verifiedPreset, voicePreviewPhrase } from '../voices/voice-previews.ts'
import { type Asked, type Mode, type ModelHost, record, request } from './capabilities.ts'

// Narration from a model service, from a model on this machine, or from the operating system's own voice.

export interface VoiceEntry {
  id: string
  name: string
  locale?: string
  supportsReference?: boolean
  /** Spoken after a recording that is sent along. */
  requiresReference?: boolean
}

export interface SpeechHost extends ModelHost {
  userVoices: {
    list(): VoiceEntry[]
    managedFile(id: string, name: string): string
    cloudReference(id: string): Promise<string>
  }
  /** The voices that the account's service offers, read anew. */
  cloudVoices?(): Promise<{ provider: string; voices: VoiceEntry[]; supportsReference: boolean }>
  storage?: Pick<ProjectStorage, 'acquire' | 'projectFiles'>
  /** Recordings of the preset voices, and how they sound. */
  presetReferences: string
  voicePreviews: string
  /** `local-tts.py` and `speech-windows.ps1`. */
  scripts: string
}

export interface Narration {
  path: string
  duration: number
  text: string
  voice: string
}

const REFERENCING = 'BAILIAN_QWEN_TTS'
const OWN_REFERENCE = 'local-cosyvoice-reference'
const isOwnVoice = (id: string) => id.startsWith('user-')
const hasLocalModel = (host: ModelHost) => ['cosyvoice', 'qwen3-tts'].includes(host.settings().local.ttsBackend ?? '')

async function keep<T>(items: readonly T[], test: (item: T) => Promise<boolean>): Promise<T[]> {
  const kept = await Promise.all(items.map(test))
  return items.filter((_, at) => kept[at])
}

const isSpeakable = (host: SpeechHost, voice: string): Promise<boolean> =>
  localVoiceReference(host, voice).then(
    () => true,
    () => false,
  )

export async function voices(host: SpeechHost, mode: Mode): Promise<VoiceEntry[]> {
  const own = host.userVoices.list()
  if (mode === 'cloud') return [...(await cloudVoices(host)), ...own]
  if (hasLocalModel(host)) return [...(await keep(presets, ({ id }) => isSpeakable(host, id))), ...own]
  if (process.platform === 'darwin') return macVoices(await execute('/usr/bin/say', ['-v', '?']))
  if (process.platform !== 'win32') throw new Error('本机没有已接入的系统音色，请使用云端配音')
  const found = JSON.parse(await windowsSpeech(host, { action: 'voices' })) as VoiceEntry | VoiceEntry[]
  return Array.isArray(found) ? found : [found]
}

async function cloudVoices(host: SpeechHost): Promise<VoiceEntry[]> {
  const offered = await host.cloudVoices?.()
  if (offered?.provider === 'UNAVAILABLE') throw new Error('后台配音服务尚未就绪，请稍后刷新音色')
  if (offered?.provider !== REFERENCING) return [...presets]
  const { supportsReference } = offered
  const listed = offered.voices.map(voice => ({ ...voice, supportsReference }))
  const spoken = supportsReference ? await keep(presets, ({ id }) => available(id, host.presetReferences)) : []
  return [...listed, ...spoken.map(voice => ({ ...voice, requiresReference: true }))]
}

/** What the system prints of its voices: a name, a language, an example. */
const macVoices = (text: string): VoiceEntry[] =>
  text.split('\n').flatMap(line => {
    const [, name, locale] = /^(.+?)\s{2,}(zh_CN|zh_TW|en_US)\s+#/.exec(line) ?? []
    return name && locale ? { id: name.trim(), name: name.trim(), locale } : []
  })

/** Can a voice still speak that is no longer offered? */
export async function legacyPresetAvailable(host: SpeechHost, voice: string, mode: Mode): Promise<boolean> {
  if (mode === 'local') return hasLocalModel(host) && isSpeakable(host, voice)
  const offered = await host.cloudVoices?.()
  if (offered?.provider === REFERENCING) return offered.supportsReference && available(voice, host.presetReferences)
  const isKnown = [...presetVoices, ...bailianVoices].some(({ id }) => id === voice)
  return offered?.provider !== 'UNAVAILABLE' && isKnown
}

/** The recording after which a model on this machine speaks. */
export async function localVoiceReference(host: SpeechHost, voice: string) {
  const { referenceAudio = '', referenceText = '' } = host.settings().local
  if (isOwnVoice(voice))
    return { referenceAudio: host.userVoices.managedFile(voice, `${voice}.wav`), referenceText: '' }
  if (voice === OWN_REFERENCE) return { referenceAudio, referenceText }
  if (!presetVoices.some(({ id }) => id === voice)) throw new Error('请选择有效的本地音色')
  return { referenceAudio: await verifiedPreset(host.voicePreviews, voice), referenceText: voicePreviewPhrase }
}

/** Runs a program that reads what to do from a file. */
async function withJob<T>(host: ModelHost, name: string, job: object, run: (file: string) => Promise<T>): Promise<T> {
  mkdirSync(host.directory, { recursive: true, mode: 0o700 })
  const file = join(host.directory, `${name}-${randomUUID()}.json`)
  writeFileSync(file, JSON.stringify(job), { mode: 0o600 })
  try {
    return await run(file)
  } finally {
    for (const end of ['', '.completed', '.completed.tmp']) rmSync(file + end, { force: true })
  }
}

export const windowsSpeech = (host: SpeechHost, job: object, signal?: AbortSignal): Promise<string> =>
  withJob(host, 'speech', job, file => {
    const args = ['-NoProfile', '-File', join(host.scripts, 'speech-windows.ps1'), file]
    return execute('powershell.exe', args, { signal, timeout: 180_000 })
  })

const inSlot = <T>(host: ModelHost, work: (signal?: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T> =>
  host.localRuntime ? host.localRuntime.run('tts', work, signal) : work(signal)

function runModel(host: SpeechHost, file: string, timeout: number, signal?: AbortSignal): Promise<string> {
  const { ttsPython = 'python' } = host.settings().local
  const args = ['-X', 'utf8', join(host.scripts, 'local-tts.py'), file]
  return inSlot(host, stop => execute(ttsPython, args, { signal: stop, timeout, cwd: host.directory }), signal)
}

async function modelJob(host: SpeechHost, voice: string) {
  const { runtimeRoot: root, ttsBackend: backend, ttsModelPath: model, asrModelPath: asrModel } = host.settings().local
  return { root, backend, model, asrModel, ...(await localVoiceReference(host, voice)) }
}

async function checkedSound(path: string): Promise<number> {
  const { audio, duration } = await probe(path)
  if (!audio || !(duration > 0)) throw new Error('配音音频无效')
  return duration
}

const newFile = (host: SpeechHost, project: string) =>
  join(host.storage?.projectFiles(project).audio ?? host.directory, `${randomUUID()}.wav`)

export async function synthesize(host: SpeechHost, asked: Asked, text: string, voice: string): Promise<Narration> {
  const release = host.storage?.acquire('配音生成')
  const { mode, signal, project } = asked
  try {
    if (!text?.trim() || text.length > 4000) throw new Error('配音文字需为 1–4000 字')
    const isOffered = (await voices(host, mode)).some(({ id }) => id === voice)
    if (!isOffered && !(await legacyPresetAvailable(host, voice, mode)))
      throw new Error('请选择当前服务支持的配音音色；原有音色及参考录音仍保留')
    const isReferencing = mode === 'cloud' && (await host.cloudVoices?.())?.provider === REFERENCING
    if (isReferencing && [...text].length > 600) throw new Error('百炼单次配音最多 600 字，请拆分较长文案后生成')
    return await record(host, 'tts', asked, async () => {
      const path = newFile(host, project)
      try {
        if (mode === 'cloud') await speakInCloud(host, asked, { text, voice, path, isReferencing })
        else if (hasLocalModel(host)) {
          const job = { ...(await modelJob(host, voice)), text, output: path }
          await withJob(host, 'local-tts', job, file => runModel(host, file, 600_000, signal))
        } else await speakWithSystem(host, { text, voice, path }, signal)
        return { path, duration: await checkedSound(path), text, voice }
      } catch (error) {
        rmSync(path, { force: true })
        throw error
      }
    })
  } finally {
    release?.()
  }
}

interface Spoken {
  text: string
  voice: string
  path: string
}

async function speakInCloud(
  host: SpeechHost,
  asked: Asked,
  spoken: Spoken & { isReferencing: boolean },
): Promise<void> {
  const { text, voice, path, isReferencing } = spoken
  const { ttsModel, voicePrefix = '' } = host.settings().cloud
  const isPreset = isReferencing && presets.some(({ id }) => id === voice)
  const recording = isOwnVoice(voice)
    ? await host.userVoices.cloudReference(voice)
    : isPreset && (await reference(voice, host.presetReferences))
  const prefix = voicePrefix && `${voicePrefix.replace(/\/$/, '')}/`
  const payload = {
    model: ttsModel,
    input: text,
    voice: recording ? voice : prefix + voice,
    response_format: 'wav',
    ...(recording && { reference_audio: recording }),
  }
  const bytes = await request<Buffer>(host, { ...asked, endpoint: 'audio/speech', payload, binary: true })
  const isWave = bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WAVE'
  if (!isWave) throw new Error('语音服务未返回 WAV 音频')
  writeFileSync(path, bytes, { mode: 0o600 })
}

async function speakWithSystem(host: SpeechHost, { text, voice, path }: Spoken, signal?: AbortSignal): Promise<void> {
  if (process.platform === 'win32') {
    await windowsSpeech(host, { action: 'synthesize', text, voice, output: path }, signal)
    return
  }
  const [script, sound] = [`${path}.txt`, `${path}.aiff`]
  try {
    writeFileSync(script, text, { mode: 0o600 })
    await execute('/usr/bin/say', ['-v', voice, '-f', script, '-o', sound], { signal, timeout: 180_000 })
    await execute(ffmpeg, ['-v', 'error', '-y', '-i', sound, '-ar', '48000', '-ac', '2', path], { signal })
  } finally {
    for (const file of [script, sound]) rmSync(file, { force: true })
  }
}

interface BatchAnswer {
  items: { path: string }[]
  setupSeconds: number
  totalSeconds: number
}

/** Speaks several texts with the model on this machine. What was finished when it failed is kept and told. */
export async function synthesizeLocalBatch(
  host: SpeechHost,
  { project, signal }: Pick<Asked, 'project' | 'signal'>,
  texts: string[],
  voice: string,
  onVoice: (narration: Narration, index: number) => void = () => {},
): Promise<Narration[]> {
  const release = host.storage?.acquire('批量配音生成')
  try {
    if (!hasLocalModel(host)) throw new Error('本地批量配音模型不可用')
    const isList = texts.length > 0 && texts.length <= 30 && texts.every(text => text.trim() && text.length <= 4000)
    if (!isList) throw new Error('配音文字需为 1–4000 字')
    if (!(await isSpeakable(host, voice))) throw new Error('请选择有效的配音音色')
    const outputs = texts.map(() => newFile(host, project))
    const made = new Map<number, Narration>()
    const take = async (index: number) => {
      if (made.has(index)) return
      const path = outputs[index]!
      const narration = { path, duration: await checkedSound(path), text: texts[index]!, voice }
      made.set(index, narration)
      onVoice(narration, index)
    }
    const job = { ...(await modelJob(host, voice)), items: texts.map((text, at) => ({ text, output: outputs[at] })) }
    const timeout = Math.min(3_600_000, 600_000 * texts.length)
    return await record(host, 'tts', { project, mode: 'local', signal }, () =>
      withJob(host, 'local-tts-batch', job, async file => {
        try {
          const { items, ...times } = JSON.parse(await runModel(host, file, timeout, signal)) as BatchAnswer
          if (items?.length !== texts.length) throw new Error('本地批量配音结果不完整')
          for (const [at, { path }] of items.entries()) {
            if (path !== outputs[at]) throw new Error('本地配音输出路径不匹配')
            await take(at)
          }
          notePerformance(host, times, [...made.values()])
          return [...made.values()]
        } catch (error) {
          for (const path of finishedBefore(file)) await take(outputs.indexOf(path)).catch(() => {})
          for (const [at, path] of outputs.entries()) if (!made.has(at)) rmSync(path, { force: true })
          throw error
        }
      }),
    )
  } finally {
    release?.()
  }
}

function finishedBefore(job: string): string[] {
  try {
    return (JSON.parse(readFileSync(`${job}.completed`, 'utf8')) as { path: string }[]).map(({ path }) => path)
  } catch {
    return []
  }
}

function notePerformance(host: ModelHost, times: Omit<BatchAnswer, 'items'>, made: Narration[]): void {
  const audioSeconds = made.reduce((sum, { duration }) => sum + duration, 0)
  const line = { at: new Date().toISOString(), count: made.length, ...times, audioSeconds }
  appendFileSync(join(host.directory, 'local-tts-performance.jsonl'), `${JSON.stringify(line)}\n`)
}

/** How a voice of this machine sounds; made once. */
export async function previewLocalVoice(host: SpeechHost, voice: string): Promise<string> {
  const isReference = voice === OWN_REFERENCE && hasLocalModel(host)
  if (!isReference && !(await voices(host, 'local')).some(({ id }) => id === voice))
    throw new Error('本机未安装这个系统音色')
  if (isReference) {
    const { referenceAudio = '' } = host.settings().local
    if (!existsSync(referenceAudio)) throw new Error('本地参考音频不存在')
    return referenceAudio
  }
  const folder = join(host.directory, 'local-voice-previews')
  const path = join(folder, `${hash([process.platform, voice, voicePreviewPhrase].join('\0'))}.wav`)
  if (existsSync(path) && statSync(path).size > 44) return path
  if (!['darwin', 'win32'].includes(process.platform)) throw new Error('当前系统没有本地试听引擎')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const part = `${path}.part.wav`
  try {
    await speakWithSystem(host, { text: voicePreviewPhrase, voice, path: part })
    await checkedSound(part).catch(cause => {
      throw new Error('本机试听录音无效', { cause })
    })
    renameSync(part, path)
    return path
  } finally {
    rmSync(part, { force: true })
  }
}
