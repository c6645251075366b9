import { DISK_FULL, isDiskFull } from '../../shared/errors/disk-full.ts'
import { wasUseless } from '../../shared/tasks/links.ts'
import type { ServerResult, Task, TaskStatus } from '../../shared/tasks/task.ts'
import { UnusableAnswer } from '../models/proof.ts'
import type { Given, JobAnswer } from '../models/routes.ts'
import { isUnasked } from '../models/scope.ts'
import type { Engine } from '../tasks/engine.ts'
import { outputFile, takeDownload } from '../tasks/execution.ts'
import { kindOf } from '../tasks/kinds.ts'
import { succeeded } from '../tasks/service-job.ts'
import { writeDownload } from './outputs.ts'
import { tellWhole } from './part-progress.ts'
import { progressSnapshot } from './task-progress.ts'

// Work that a model service does for a task. It is sent once; from then on it is only asked for.

const ASK_EVERY = 2_500
const ASK_FOR = 15 * 60_000

/** The service made a result and no longer has it: only new work brings another one. */
export class ResultGone extends UnusableAnswer {
  constructor(cause?: unknown) {
    super('服务端成品已不可下载，请重新生成', { cause })
  }
}

/** Is that why a download failed? */
export const isGone = (error: unknown): boolean => [404, 410].includes((error as { status?: number }).status ?? 0)

/**
 * Has the audio service do a task's job, which it knows by the task's own id. A job that was sent before is asked for; only
 * when the service never heard of it, it is sent again under the same id.
 */
export async function runAudio(engine: Engine, task: Task, send: () => Promise<unknown>): Promise<void> {
  const isSent = !!task.remoteId
  if (!isSent) await send()
  try {
    await poll(engine, task)
  } catch (error) {
    if (!isSent || !isUnheardOf(error)) throw error
    await send()
    await poll(engine, task)
  }
}

export async function submitAudio(
  engine: Engine,
  task: Task,
  order: Given<'audioOrder'>,
  { status = 'queued', ...extra }: Partial<Task> = {},
): Promise<{ task_id?: string }> {
  await engine.gateway.admit() // a refusal must come before the task counts as sent
  await engine.notify(task, status, { ...extra, submitted: true, remoteId: task.id })
  return engine.gateway.call('audioOrder', order)
}

/** Waits until the task holds what its job made. */
export async function poll(engine: Engine, task: Task): Promise<void> {
  if (!task.remoteId) throw new Error('缺少原任务编号，不能重新提交')
  const answer = await succeeded<JobAnswer>(engine, {
    ask: () => ask(engine, task),
    async tell(told) {
      if (!isOpen(told.status)) throw new Error(UNCLEAR)
      await engine.notify(task, told.status, progressSnapshot(task, told, engine.state))
      await tellWhole(engine, task)
    },
    async fail({ status, reason }) {
      await engine.notify(task, 'failed', { message: reason ?? `模型任务 ${status}` })
      throw new Error(reason ?? `模型任务未完成：${status}`)
    },
    unclear: ({ reason = UNCLEAR }) => reason,
    every: ASK_EVERY,
    limit: ASK_FOR,
    late: '查询超时，任务编号已保存，请继续查询原任务',
  })
  await fetchOutput(engine, task, answer)
}

const UNCLEAR = '任务状态未知，已保留编号'
const isOpen = (status: string): status is TaskStatus => ['queued', 'running', 'downloading'].includes(status)

const serviceOf = (engine: Engine, task: Task) => kindOf(engine.kinds, task).service!

/** A result that is known and was only lost on its way is not asked for again. */
async function ask(engine: Engine, task: Task): Promise<JobAnswer> {
  const known = task.status === 'download-lost' && task.serverResult?.bytes
  if (known) return { status: 'succeeded', download_available: true, result: task.serverResult }
  try {
    return await engine.gateway.call(`${serviceOf(engine, task)}Job`, task.remoteId!)
  } catch (error) {
    if (isUnheardOf(error)) await engine.notify(task, 'failed', { message: (error as Error).message })
    throw error
  }
}

/** Does the service not know the job that it was asked for? */
export const isUnheardOf = (error: unknown): boolean => (error as { status?: number }).status === 404

/** Has its service said that nothing will come of it, or sent what is of no use? */
export const hasFailed = (task: Task | undefined) => task?.status === 'failed' && (!!task.submitted || wasUseless(task))

/**
 * For work that nobody can ask to have made anew, because it is a part of something else. What failed at its service can
 * only fail again, and what the service never heard of got lost on its way: both are made anew at once. What came and was
 * of no use is paid for: it is made anew when the user asks for the whole again.
 */
export async function orAnew<T>(known: () => Task | undefined, work: (fresh: boolean) => Promise<T>): Promise<T> {
  const last = known()
  try {
    return await work(hasFailed(last) && !(isUnasked() && wasUseless(last!)))
  } catch (error) {
    if (!isUnheardOf(error) || !hasFailed(known())) throw error
    return work(true)
  }
}

async function fetchOutput(engine: Engine, task: Task, answer: JobAnswer): Promise<void> {
  const { download_available, result = {} } = answer
  if (!download_available) throw new ResultGone()
  const progress = { stage: 'downloading', progress: null, generationStartedAt: task.createdAt }
  await engine.notify(task, 'downloading', { serverResult: result, ...progress })
  try {
    await takeOutput(engine, task, result)
  } catch (error) {
    if (isGone(error)) throw new ResultGone(error)
    if (error instanceof UnusableAnswer) throw error
    const { message, status, code } = error as Error & { status?: number; code?: string }
    await engine.notify(task, 'download-lost', { message })
    const why = isDiskFull(message) ? DISK_FULL : '成品下载或校验失败，已保留任务记录和本地片段；没有重复生成'
    const lost = new Error(why, { cause: error })
    throw Object.assign(lost, { status, code })
  }
}

async function takeOutput(engine: Engine, task: Task, { bytes: size, sha256 }: ServerResult): Promise<void> {
  const kind = kindOf(engine.kinds, task)
  const bytes = await engine.gateway.call(`${kind.service!}Result`, task.remoteId!)
  // What has a check of its own is judged by that instead.
  const told = { bytes: size, ...(!kind.accepts && sha256 && { sha256 }) }
  const part = await writeDownload(bytes, outputFile(engine, task), told, '下载校验不一致')
  await engine.notify(task, 'downloading', { stage: 'checking' })
  await takeDownload(engine, task, part)
}
