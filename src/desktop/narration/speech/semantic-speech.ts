import type { SpeechRequest } from '../../../shared/narration/speech-request.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import { command, ffmpeg } from '../../base/media.ts'
import { answerText, askLanguageModel, parseModelJSON } from '../../models/language-model.ts'
import { endsAttempt, readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { makeOutputFolder, outputFile } from '../../tasks/execution.ts'
import { acceptPart, sounds } from '../outputs.ts'
import { series } from '../series.ts'
import { localSegments, plannedUnits, type SpeechPlanReply, validatePlan } from './speech-plan.ts'
import { planMessages } from './speech-plan-prompt.ts'

/** Speaks a script in segments with emotions of their own, and joins them into one narration. */
export async function speakSegments(
  engine: Engine,
  task: Task<'speech'>,
  speech: (engine: Engine, request: SpeechRequest) => Promise<TaskResult>,
): Promise<void> {
  if (!task.segments) await plan(engine, task)
  const segments = task.segments!
  const files = await series(engine, task, segments, async ({ taskId, ...segment }, segmentIndex, fresh) => {
    await engine.notify(task, 'running', {
      stage: 'speech-segments',
      message: `正在生成配音 ${segmentIndex + 1}/${segments.length}`,
      progress: Math.round((segmentIndex / segments.length) * 90),
    })
    const { segmentation, emotionPolicy, ...whole } = task.payload
    const { outputId } = await speech(engine, { ...whole, ...segment, segmentOf: task.id, segmentIndex, fresh })
    return engine.file(outputId)
  })
  await engine.notify(task, 'running', { stage: 'speech-joining', message: '正在整理完整配音', progress: 95 })
  await makeOutputFolder(engine)
  const target = outputFile(engine, task)
  const part = `${target}.part.wav`
  await join(files, part)
  const check = { accepts: sounds, otherwise: '完整配音校验失败' }
  await acceptPart(engine, task, [part, target], check, { progress: 100, message: '' })
}

/** The script's segments: by fixed rules on this machine, else by a model that is asked once. */
async function plan(engine: Engine, task: Task<'speech'>): Promise<void> {
  const { payload } = task
  const startedAt = Date.now()
  if (payload.executionMode === 'local') {
    task.segments = localSegments(payload)
    task.planningAttempt = { startedAt, state: 'succeeded', source: 'local-semantic-boundaries' }
    return engine.save()
  }
  if (task.planningAttempt) throw new Error('情绪分析结果未确认，请明确重新生成配音后重试')
  await engine.gateway.admit() // a refusal is no lost answer: the same narration can be asked for again
  await engine.notify(task, 'running', {
    planningAttempt: { startedAt, state: 'submitted' },
    stage: 'speech-planning',
    message: '正在分析语义与表达',
  })
  try {
    const units = plannedUnits(payload)
    const question = { messages: planMessages(units, payload), temperature: 0.2, max_tokens: 4096 }
    task.segments = readAnswer(await askLanguageModel(engine.gateway, question), answer => {
      if (answerText(answer) === undefined) throw new Error('配音分段方案不完整')
      return validatePlan(parseModelJSON<SpeechPlanReply>(answer), units, payload)
    })
    task.planningAttempt = { startedAt, state: 'succeeded' }
    await engine.save()
  } catch (error) {
    const message = `情绪分析未完成，未重复调用。${(error as Error).message}`
    await engine.notify(task, 'unknown', { message, needsNewCall: endsAttempt(error as Error) })
    throw error
  }
}

/** One sound after the other, with nothing added or taken away where they meet. */
async function join(files: string[], output: string): Promise<void> {
  const inputs = files.map((_, k) => `[${k}:a]aresample=24000,aformat=sample_fmts=s16:channel_layouts=mono[a${k}]`)
  const all = files.map((_, k) => `[a${k}]`).join('')
  const graph = [...inputs, `${all}concat=n=${files.length}:v=0:a=1[whole]`].join(';')
  const sources = files.flatMap(file => ['-i', file])
  const encode = ['-map', '[whole]', '-c:a', 'pcm_s16le', output]
  await command(ffmpeg, ['-y', '-v', 'error', ...sources, '-filter_complex', graph, ...encode])
}
