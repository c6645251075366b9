import { spokenSeconds } from '../../../shared/narration/speech-length.ts'
import { type SpeechInput, type SpeechRequest, speechInput } from '../../../shared/narration/speech-request.ts'
import { MAX_DURATION, WRONG_LENGTH } from '../../../shared/narration/talk-cuts.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import type { SpeechOrder } from '../../models/routes.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once, resumeRemote } from '../../tasks/execution.ts'
import type { TaskKind } from '../../tasks/kinds.ts'
import { reusableTask } from '../../tasks/local-routing.ts'
import { hasMedia } from '../outputs.ts'
import { poll, runAudio, submitAudio } from '../remote-job.ts'
import { imitate } from './reference-voices.ts'
import { speakSegments } from './semantic-speech.ts'
import { spokenText } from './speech-pronunciation.ts'
import { findVoice, isReference, type Voice } from './voices.ts'

/** Speaks a script with the chosen voice: one narration file. */
export async function speech(engine: Engine, request: SpeechRequest): Promise<TaskResult> {
  const voice = findVoice(engine, request.voiceId)
  const input = speechInput(request, !!voice)
  const wish = { fresh: request.fresh, retryUnsubmitted: request.retryAnalysis }
  const isNew = !input.segmentOf && !reusableTask(engine, 'speech', input, wish)
  if (isNew && expectedSeconds(engine, input) > MAX_DURATION) throw new Error(WRONG_LENGTH)
  const task = await engine.task('speech', input, wish)
  if (request.name) task.name = request.name
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return engine.result(task)
    if (input.segmentation) {
      if (request.retryAnalysis && !task.segments) delete task.planningAttempt
      await speakSegments(engine, task, speech)
    } else await speak(engine, task, voice!)
    return engine.result(task)
  })
}

/** How long a narration will be, at the pace that its voice has shown: no video can be made of one that is too long. */
function expectedSeconds(engine: Engine, { text, voiceId, ...pace }: SpeechInput): number {
  const spoken = engine.all('speech').filter(({ payload, media }) => payload.voiceId === voiceId && media)
  if (spoken.reduce((sum, { payload }) => sum + payload.text.length, 0) <= ENOUGH) return spokenSeconds(text, pace)
  const lasted = spoken.reduce((sum, { media }) => sum + media!.duration, 0)
  const expected = spoken.reduce((sum, { payload }) => sum + spokenSeconds(payload.text, payload), 0)
  return spokenSeconds(text, pace) * (lasted / expected)
}

const ENOUGH = 30 // characters that tell a pace

const speak = (engine: Engine, task: Task<'speech'>, voice: Voice): Promise<void> =>
  isReference(voice) ? imitate(engine, task, voice) : runAudio(engine, task, () => submit(engine, task))

async function submit(engine: Engine, task: Task<'speech'>): Promise<void> {
  const { ready } = await engine.gateway.call('audioHealth')
  if (ready !== true) throw new Error('配音服务暂未就绪')
  const { text, pronunciationVersion, voiceId, durationFactor, emotion = '', emotionStrength = 0.85 } = task.payload
  const order: SpeechOrder = {
    request_id: task.id,
    operation: 'speech',
    service: 'preset',
    model: 'indextts-2.5',
    input: spokenText(text, pronunciationVersion),
    voice: `system/basic/${voiceId}`,
    response_format: 'wav',
    ...(durationFactor && { duration_factor: durationFactor }),
    emotion,
    emotion_strength: emotionStrength,
  }
  const { task_id } = await submitAudio(engine, task, order)
  if (task_id !== task.id) throw new Error('配音任务编号不一致，请查询原任务')
}

export const speechKind: TaskKind<'speech'> = {
  capability: () => 'SPEECH',
  resume: (engine, task, options) =>
    resumeRemote(engine, task, options, {
      poll: async () => {
        await poll(engine, task)
        return engine.result(task)
      },
      restart: () => speech(engine, { ...task.payload, name: task.name, retryAnalysis: options.retryUnsubmitted }),
    }),
  large: ['highQualityPlanCache'],
  told: ['text', 'voiceId', 'durationFactor', 'alone'],
  holdsEnough: ({ payload, segments, planningAttempt }) =>
    payload.segmentation ? !!segments || !planningAttempt : undefined,
  recoverable({ payload, status, segments, remoteId }, active) {
    if (payload.segmentOf) return false // the whole narration goes on with it, under its own charge
    if (payload.executionMode === 'local') return active
    return status === 'download-lost' || (active && !!(payload.segmentation ? segments : remoteId))
  },
  complete: hasMedia,
  service: 'audio',
  output: '.wav',
}
