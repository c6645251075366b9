import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Task } from '../../../shared/tasks/task.ts'
import type { SpokenWords } from '../../models/routes.ts'
import { mode } from '../../models/scope.ts'
import type { Engine } from '../../tasks/engine.ts'
import { outputFile, takeDownload } from '../../tasks/execution.ts'
import { writeDownload } from '../outputs.ts'
import { runAudio, submitAudio } from '../remote-job.ts'
import { spokenText } from './speech-pronunciation.ts'
import { recording, type Voice } from './voices.ts'

// Voices that the speech service imitates. It keeps an uploaded recording for a while; until then every speech of the
// voice refers to it.

/** Speaks a task's text with a voice that is given by a recording. */
export async function imitate(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<void> {
  try {
    await speakAs(engine, task, voice)
  } catch (error) {
    await keep(engine, voice, FORGOTTEN) // it may be that: the next speech brings the recording again
    throw error
  }
}

async function speakAs(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<void> {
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
  await takeDownload(engine, task, await writeDownload(bytes, outputFile(engine, task)))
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

const keyOf = ({ id }: Voice) => (mode() === 'local' ? `local:${id}` : id)

/** The id under which the service holds the voice's recording; uploads it when it is unknown there or about to be. */
async function reference(engine: Engine, task: Task<'speech'>, voice: Voice): Promise<string> {
  const known = engine.state.referenceVoices?.[keyOf(voice)]
  if (known && known.expiresAt >= Date.now() + 60_000) return known.voiceId
  await engine.notify(task, 'running', { stage: 'uploading-reference' })
  const file = await recording(voice)
  const ext = extname(file).slice(1).toLowerCase()
  const mime = ext === 'wav' ? 'audio/wav' : 'audio/mpeg'
  const sound = { name: 'file', ext, mime, bytes: await readFile(file) }
  // The same form would be answered with the id that the service has forgotten.
  const fields: Record<string, string> = known?.voiceId === FORGOTTEN.voiceId ? { request_id: task.id } : {}
  const answer = await engine.gateway.call('voiceReference', { fields, files: [sound] })
  const { voice_id: voiceId, expires_at_epoch: expires } = answer
  await keep(engine, voice, { voiceId, expiresAt: expires * 1000 })
  return voiceId
}

/** What is known of a voice with which the last speech has failed. */
const FORGOTTEN = { voiceId: '', expiresAt: 0 }

function keep(engine: Engine, voice: Voice, known: typeof FORGOTTEN): Promise<void> {
  engine.state.referenceVoices = { ...engine.state.referenceVoices, [keyOf(voice)]: known }
  return engine.save()
}
