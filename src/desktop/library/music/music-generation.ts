import type { MusicInput } from '../../../shared/library/music.ts'
import * as musicDuration from '../../../shared/library/music-duration.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import type { JobAnswer } from '../../models/routes.ts'
import { hasMedia, keepDownload } from '../../narration/outputs.ts'
import type { Engine } from '../../tasks/engine.ts'
import { acceptOutput, once, outputFile } from '../../tasks/execution.ts'
import { type ResumeOptions, repairUnbegun, type TaskKind } from '../../tasks/kinds.ts'
import { succeeded } from '../../tasks/service-job.ts'
import { materials } from '../materials/material-analysis.ts'
import { importMusic } from './music.ts'

// Instrumental music by a model service. It is ordered once; from then on it is only asked for. An order whose answer got
// lost is sent again at the user's word: the account server knows it by its content, and answers with the same music.

const ASK_EVERY = 2_500
const ASK_FOR = 15 * 60_000

export const musicKind: TaskKind<'music'> = {
  capability: () => 'MUSIC',
  resume: (engine, task, options) => resumeMusic(engine, task.id, options),
  repair: repairUnbegun,
  complete: hasMedia,
  service: 'music',
  output: '.wav',
}

/** Orders music for a project and answers its task at once. */
export async function generateMusic(engine: Engine, projectId: string, input: MusicInput): Promise<string> {
  const text = (value: unknown, longest: number) => {
    const trimmed = typeof value === 'string' ? value.trim() : ''
    return trimmed.length <= longest ? trimmed : ''
  }
  const [name, prompt] = [text(input?.name, 60), text(input?.prompt, 1800)]
  if (!projectId || !name || !prompt || !musicDuration.allowed(input.duration))
    throw new Error('请填写音乐名称、描述并选择时长')
  if (engine.state.tasks.some(({ id, operation }) => operation === 'music' && engine.inflight.has(id)))
    throw new Error('请等待当前音乐生成完成')
  const payload = { projectId, name, prompt, duration: input.duration }
  const { id } = await engine.task('music', payload, { fresh: true })
  resumeMusic(engine, id, { retryUnsubmitted: true }).catch(() => {}) // stands on the task
  return id
}

export async function resumeMusic(engine: Engine, id: string, options: ResumeOptions = {}): Promise<TaskResult> {
  const task = engine.find('music', id)
  if (!task) throw new Error('音乐任务不存在')
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return engine.result(task)
    if (!task.submitted || (!task.remoteId && options.retryUnsubmitted)) await order(engine, task)
    else if (!task.remoteId) throw new Error('原音乐请求结果待核对，请保留任务编号')
    return fetchWhenMade(engine, task)
  })
}

async function order(engine: Engine, task: Task<'music'>): Promise<void> {
  await engine.gateway.admit() // a refusal must come before the task counts as sent
  await engine.notify(task, 'queued', { submitted: true, stage: 'generating' })
  const { prompt, duration } = task.payload
  const { id } = await engine.gateway.call('musicOrder', {
    mode: 'instrumental',
    prompt: `纯音乐，仅乐器演奏，不含人声。${prompt}`,
    lyrics: '',
    duration,
    instrumental_output: 'no_vocals',
  })
  task.remoteId = id
  await engine.save()
}

async function fetchWhenMade(engine: Engine, task: Task<'music'>): Promise<TaskResult> {
  const { result } = await succeeded<JobAnswer>(engine, {
    ask: () => engine.gateway.call('musicJob', task.remoteId!),
    tell: (_, state) => engine.notify(task, state, { stage: 'generating' }),
    async fail(told) {
      const message = told.message || '音乐生成未完成，请查询原任务'
      await engine.notify(task, 'failed', { message }) // the same order can be placed again
      throw new Error(message)
    },
    unclear: () => '原音乐结果待核对，请保留原任务，稍后获取结果',
    every: ASK_EVERY,
    limit: ASK_FOR,
    late: '音乐仍在处理中，请稍后继续查询原任务',
  })
  return take(engine, task, result?.instrumental_processing?.output_sha256)
}

async function take(engine: Engine, task: Task<'music'>, sha256?: string): Promise<TaskResult> {
  await engine.notify(task, 'downloading', { stage: 'downloading' })
  const bytes = await engine.gateway.call('musicResult', task.remoteId!)
  const isWave = bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WAVE'
  const file = outputFile(engine, task)
  const media = await keepDownload(bytes, file, {
    told: { sha256 },
    damaged: '音乐校验不一致，请保留原任务',
    accepts: ({ audio, duration }) => !!sha256 && isWave && audio && duration > 0 && duration <= 120.01,
    otherwise: '生成的音乐无法使用，请重新生成',
  })
  const { projectId, name } = task.payload
  const { assetId } = await importMusic(engine, file, projectId!, name)
  const answer = await acceptOutput(engine, task, file, media, { assetId })
  engine.emit({ operation: 'material', materials: materials(engine) })
  return answer
}
