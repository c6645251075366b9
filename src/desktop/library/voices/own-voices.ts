import { randomUUID } from 'node:crypto'
import { mkdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { LONGEST_NAME, type UserVoice } from '../../../shared/library/library.ts'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { hash } from '../../base/digest.ts'
import { isThere, rename, rm } from '../../base/files.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import { ownVoices } from '../../narration/speech/voices.ts'
import type { Engine } from '../../tasks/engine.ts'

// The user's own voices: short recordings that narration speaks with. Each account has its own.

const MOST = 50
const LARGEST = 25 << 20

const find = (engine: Engine, id: string) => engine.state.userVoices.find(voice => voice.id === id)

/** A voice whose recording is gone is still listed, without an address. */
export const voices = (engine: Engine): (UserVoice & { url?: string })[] =>
  ownVoices(engine).map(voice => {
    if (!engine.has(voice.id)) return voice
    const [id, file] = [`voice-${voice.id}`, engine.file(voice.id)]
    return { ...voice, url: engine.state.files[id] === file ? engine.url(id) : engine.register(id, file) }
  })

const recordingOf = ({ root }: Engine, id: string) => join(root, 'voices', `${id}.wav`)

interface FromVideo {
  avatarTaskId: string
}

export async function createVoice(engine: Engine, file: string, name: string, video?: FromVideo): Promise<string> {
  const { account, state } = engine
  const title = String(name ?? '').trim()
  if (!title || title.length > LONGEST_NAME) throw new Error(`请填写 1–${LONGEST_NAME} 字的音色名称`)
  const owner = account?.user?.id
  if (account && !owner) throw new Error('请先登录岚音口播')
  const seconds = video && videoSeconds(engine, video.avatarTaskId, owner)
  if (!video && voices(engine).length >= MOST) throw new Error('最多保存 50 个自己的音色')

  const id = video ? videoVoiceId(owner, video.avatarTaskId) : `user-${randomUUID()}`
  const target = recordingOf(engine, id)
  const known = find(engine, id)
  if (known && known.owner !== owner) throw new Error('音色不属于当前账号')
  const padded = seconds === 5
  if (known && isThere(target) && (!padded || known.avatarPadding)) {
    engine.register(id, target)
    await engine.save()
    return id
  }
  const part = `${target}.part.wav`
  try {
    await mkdir(dirname(target), { recursive: true })
    await rm(part, { force: true })
    const source = await checkRecording(file, !!video)
    const reusable = video && (await isWhole(target, source.duration + (padded ? 1 : 0)))
    const recording = reusable ? target : part
    if (!reusable) await convert(file, part, padded)
    const made = await probe(recording)
    if (!isVoice(made)) throw new Error('参考录音时长应为 5–30 秒')
    if (account?.user?.id !== owner) throw new Error('账号已变化，请重新创建音色')
    if (!reusable) await rename(part, target)
    const voice: UserVoice = {
      ...known,
      id,
      name: title,
      custom: true,
      owner,
      duration: made.duration,
      ...(video && { avatarTaskId: video.avatarTaskId, avatarPadding: padded ? 1 : 0 }),
    }
    state.userVoices = [...state.userVoices.filter(one => one.id !== id), voice]
    engine.register(id, target)
    await engine.save()
    return id
  } catch (error) {
    await rm(part, { force: true })
    if (!known) {
      state.userVoices = state.userVoices.filter(one => one.id !== id)
      delete state.files[id]
      await rm(target, { force: true })
    }
    throw error
  }
}

/** The same digital person always gives the same voice. */
export const videoVoiceId = (owner: string | undefined, taskId: string): string =>
  `user-avatar-${hash(`${owner}:${taskId}`).slice(0, 32)}`

function videoSeconds(engine: Engine, taskId: string, owner?: string): number {
  const task = engine.find('avatar-video', taskId)
  if (task?.status !== 'succeeded' || task.billingOwner !== owner) throw new Error('形象原声不属于当前账号')
  return Number(task.payload.duration)
}

async function checkRecording(file: string, fromVideo: boolean): Promise<MediaInfo> {
  const found = await stat(file).catch(() => undefined)
  if (!found?.isFile() || !found.size || (!fromVideo && found.size > LARGEST)) throw new Error('参考录音最大 25 MB')
  const source = await probe(file)
  if (!source.audio || !(source.duration >= (fromVideo ? 4.8 : 5) && source.duration <= 30))
    throw new Error(fromVideo ? '视频中没有可提取的完整人声，请保留视频后重试' : '请选择 5–30 秒的清晰单人人声')
  return source
}

const isVoice = ({ audio, duration }: MediaInfo) => audio && duration >= 5 && duration <= 30

/** A recording that an interrupted run has already made. */
async function isWhole(target: string, duration: number): Promise<boolean> {
  if (!isThere(target)) return false
  const made = await probe(target).catch(() => undefined)
  return !!made && isVoice(made) && Math.abs(made.duration - duration) <= 0.2
}

/** A video of five seconds is just too short for a voice, so it gets silence around it. */
async function convert(file: string, target: string, padded: boolean): Promise<void> {
  const silence = padded ? ['-af', 'adelay=500:all=1,apad=pad_dur=0.5'] : []
  const sound = ['-vn', '-ac', '1', '-ar', '24000', ...silence, '-c:a', 'pcm_s16le']
  await command(ffmpeg, ['-y', '-v', 'error', '-i', file, ...sound, target]).catch(cause => {
    throw new Error('音频处理失败，请选择可播放的录音', { cause })
  })
}

export async function removeVoice(engine: Engine, id: string): Promise<true> {
  if (!ownVoices(engine).some(one => one.id === id)) throw new Error('音色不存在或不属于当前账号')
  const speaking = engine.state.tasks.some(
    ({ id: taskId, payload }) => engine.inflight.has(taskId) && Object.values(payload).includes(id),
  )
  if (speaking) throw new Error('请等待使用此音色的配音完成')
  const { state } = engine
  state.userVoices = state.userVoices.filter(one => one.id !== id)
  delete state.referenceVoices?.[id]
  for (const key of [id, `voice-${id}`]) delete state.files[key]
  await engine.save()
  await rm(recordingOf(engine, id), { force: true })
  return true
}
