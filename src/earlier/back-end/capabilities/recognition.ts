import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { FormData } from 'undici'
import { rmSync } from '../../../desktop/base/files.ts'
import { ffmpeg } from '../../../desktop/base/media.ts'
import { execute, probe } from '../../../desktop/works/media.ts'
import { localError } from '../../../shared/errors/local-errors.ts'
import { type CaptionCue, validateCues } from '../../shared/captions.ts'
import { type Asked, record, request } from './capabilities.ts'
import type { SpeechHost } from './speech.ts'

// Timed captions from speech.

export interface Recognised {
  cues: CaptionCue[]
  method?: string
}

const missing = () => localError(Object.assign(new Error('字幕识别资源未安装'), { code: 'LOCAL_RESOURCE_MISSING' }))

/** Fails unless speech can be recognised on this machine. */
export async function checkASR(host: SpeechHost, signal?: AbortSignal): Promise<string> {
  const { python, asrModelPath, asrDevice = 'cpu' } = host.settings().local
  if (!python || !asrModelPath || !existsSync(join(asrModelPath, 'model.bin'))) throw missing()
  const args = ['-X', 'utf8', join(host.scripts, 'asr.py'), '--check', asrDevice]
  await execute(python, args, { signal, timeout: 90_000, cwd: host.directory }).catch(error => {
    throw signal?.aborted ? error : localError(error, 'startup')
  })
  return '本地字幕识别资源可用'
}

export const recognize = (
  host: SpeechHost,
  asked: Asked,
  file: string,
  hints: { text?: string; hotword?: string } = {},
): Promise<Recognised> =>
  record(host, 'asr', asked, () =>
    asked.mode === 'cloud' ? recognizeInCloud(host, asked, file, hints) : recognizeHere(host, asked, file),
  )

async function recognizeInCloud(
  host: SpeechHost,
  asked: Asked,
  file: string,
  hints: Record<string, string | undefined>,
) {
  const { audio, duration } = await probe(file, asked.signal)
  if (!audio || !(duration > 0 && duration <= 600)) throw new Error('云端字幕单次支持十分钟以内音频，请分段处理')
  mkdirSync(host.directory, { recursive: true, mode: 0o700 })
  const sound = join(host.directory, `asr-${randomUUID()}.wav`)
  try {
    const form = ['-vn', '-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', sound]
    await execute(ffmpeg, ['-v', 'error', '-y', '-i', file, ...form], { signal: asked.signal })
    if (statSync(sound).size > 20 << 20) throw new Error('识别音频超过 20 MiB，请分段处理')
    const payload = new FormData()
    payload.set('file', new Blob([readFileSync(sound)], { type: 'audio/wav' }), 'speech.wav')
    for (const [name, hint] of Object.entries(hints)) if (hint) payload.set(name, hint)
    type Answer = { segments?: Record<'start' | 'end' | 'text', unknown>[]; method?: string }
    const { segments, method } = await request<Answer>(host, { ...asked, endpoint: 'audio/transcriptions', payload })
    if (!Array.isArray(segments)) throw new Error('识别服务未返回带时间戳的 segments，不能生成准确字幕')
    const cues = segments.map(({ start, end, text }) => ({
      start: Number(start),
      end: Number(end),
      text: String(text),
    }))
    return { cues: validateCues(cues, duration), method: method || 'recognize' }
  } finally {
    rmSync(sound, { force: true })
  }
}

async function recognizeHere(host: SpeechHost, { signal }: Asked, file: string): Promise<Recognised> {
  const { python, asrModelPath, asrDevice = 'cpu' } = host.settings().local
  if (!python || !asrModelPath || !existsSync(asrModelPath)) throw missing()
  await checkASR(host, signal)
  const args = ['-X', 'utf8', join(host.scripts, 'asr.py'), file, asrModelPath, asrDevice]
  const run = (stop?: AbortSignal) => execute(python, args, { signal: stop, timeout: 600_000, cwd: host.directory })
  const slot = asrDevice === 'cpu' ? 'asr' : 'asr-gpu'
  const answer = await (host.localRuntime ? host.localRuntime.run(slot, run, signal) : run(signal))
  const { cues } = JSON.parse(answer) as { cues: unknown }
  return { cues: validateCues(cues, (await probe(file, signal)).duration) }
}
