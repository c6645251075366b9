import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Task } from '../../../shared/tasks/task.ts'
import type { SpokenWords } from '../../models/routes.ts'
import { mode } from '../../models/scope.ts'
import type { Engine } from '../../tasks/engine.ts'
import { makeOutputFolder, outputFile } from '../../tasks/execution.ts'
import { acceptPart, sounds, writePart } from '../outputs.ts'
import { runAudio, submitAudio } from '../remote-job.ts'
import { spokenText } from './speech-pronunciation.ts'
import { recording, type Voice } from './voices.ts'

// Voices that the speech service imitates. It keeps an uploaded recording for a while; until then every speech of the
// voice refers to it.

/** Speaks a task's text with a voice that is given by a recording. */
export async function imitate(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<void> {
  if (task.submitted && !task.remoteId) throw new Error('上次配音结果待核对，请查询原记录或明确重新生成')
  const running = { status: 'running', stage: 'generating' } as const
  if (task.remoteId || engine.gateway.isMetered() || mode() === 'local')
    return runAudio(engine, task, async () => {
      const order = { request_id: task.id, operation: 'speech', service: 'user-voice' } as const
      await submitAudio(engine, task, { ...order, ...(await wording(engine, task, voice)) }, running)
    })
  // Without an account the service answers with the sound itself, and nothing could be asked for later.
  const words = await wording(engine, task, voice)
  await engine.notify(task, 'running', { ...running, submitted: true })
  const bytes = await engine.gateway.call('speech', words)
  await makeOutputFolder(engine)
  const target = outputFile(engine, task)
  await writePart(`${target}.part`, bytes)
  const check = { accepts: sounds, otherwise: '配音结果缺少有效音轨' }
  await acceptPart(engine, task, [`${target}.part`, target], check, { stage: 'complete' })
}

/** What to say and how, in the voice of the recording. */
async function wording(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<SpokenWords> {
  const { text, pronunciationVersion, durationFactor, emotion, emotionStrength } = task.payload
  return {
    model: 'indextts-2.5',
    input: spokenText(text, pronunciationVersion),
    voice_id: await reference(engine, task, voice),
    response_format: 'wav',
    ...(durationFactor && { duration_factor: durationFactor }),
    emotion: emotion || voice.emotion || '',
    emotion_strength: emotionStrength ?? 0.55,
  }
}

/** The id under which the service holds the voice's recording; uploads it when it is unknown there or about to be. */
async function reference(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<string> {
  const key = mode() === 'local' ? `local:${voice.id}` : voice.id
  const known = engine.state.referenceVoices?.[key]
  if (known && known.expiresAt >= Date.now() + 60_000) return known.voiceId
  await engine.notify(task, 'running', { stage: 'uploading-reference' })
  const file = await recording(voice)
  const ext = extname(file).slice(1).toLowerCase()
  const mime = ext === 'wav' ? 'audio/wav' : 'audio/mpeg'
  const sound = { name: 'file', ext, mime, bytes: await readFile(file) }
  const answer = await engine.gateway.call('voiceReference', { fields: {}, files: [sound] })
  const { voice_id: voiceId = '', expires_at_epoch: expires } = answer
  if (!/^[0-9a-f]{32}$/.test(voiceId) || !Number.isFinite(expires)) throw new Error('音色服务未返回有效参考编号')
  engine.state.referenceVoices = { ...engine.state.referenceVoices, [key]: { voiceId, expiresAt: expires! * 1000 } }
  await engine.save()
  return voiceId
}
