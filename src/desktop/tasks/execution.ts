import { existsSync, statSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaInfo } from '../../shared/library/media.ts'
import { wasUseless, wholeOf } from '../../shared/tasks/links.ts'
import { cameToNothing } from '../../shared/tasks/local-billing.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { ServerResult, Task, TaskResult, TaskStatus } from '../../shared/tasks/task.ts'
import { hashFile } from '../base/digest.ts'
import { rename, rm } from '../base/files.ts'
import { MediaError, probe } from '../base/media.ts'
import { readAnswer, UnusableAnswer } from '../models/proof.ts'
import { current, frozen, inScope } from '../models/scope.ts'
import type { Engine } from './engine.ts'
import { kindOf, type ResumeOptions, type TaskKind } from './kinds.ts'
import { hasComeToNothing } from './local-routing.ts'
import { outputIdOf } from './state.ts'

/** Runs a task's work as its one pending run, charged to the task. A second caller joins the first. */
export function once<T>(engine: Engine, task: Task, work: () => Promise<T>): Promise<T> {
  const pending = engine.inflight.get(task.id)
  if (pending) return pending as Promise<T>
  try {
    frozen(task)
  } catch (error) {
    return Promise.reject(error) // the record stays as it is
  }
  const run = Promise.resolve() // the run is known as pending before its work tells the page anything
    .then(() => inScope(engine, task, () => engine.gateway.run(task, work)))
    .catch(async (error: Error & { status?: number }) => {
      forget()
      await engine.notify(task, ...failure(task, error)) // also tells the page that the task is no longer running
      throw error
    })
    .finally(() => {
      forget()
      return engine.save()
    })
  const forget = () => {
    if (engine.inflight.get(task.id) === run) engine.inflight.delete(task.id)
  }
  engine.inflight.set(task.id, run)
  return run
}

/** What a failed run leaves: "failed" when nothing can have reached a service, else "unknown". */
function failure(task: Task, error: Error & { status?: number }): [TaskStatus, Partial<Task>?] {
  const { status, message } = error
  if (cameToNothing(task)) return ['failed', { message }]
  if (isAnswerOf(task, error) && !wasUseless(task)) return ['failed', { message, needsNewCall: true }]
  if (taskRule(task).ended || task.status === 'unknown') return [task.status]
  const refused = status === 400 || status === 422
  const unsent = !task.submitted && !task.remoteId
  return [unsent || refused ? 'failed' : 'unknown', { message }]
}

/** Was it this task that an answer of no use came for? Others that wait for it can ask again. */
function isAnswerOf({ id }: Task, error: Error): boolean {
  if (!(error instanceof UnusableAnswer)) return false
  error.taskId ||= id
  return error.taskId === id
}

/** Goes on with a stored task. What may have been sent is asked for, never sent again by itself. */
export async function resume(engine: Engine, id: string, options: ResumeOptions = {}): Promise<unknown> {
  const task = engine.state.tasks.find(candidate => candidate.id === id)
  if (!task) throw new Error('任务记录不存在')
  const kind = kindOf(engine.kinds, task)
  if (task.billingOwner && engine.account && engine.account.user?.id !== task.billingOwner)
    throw new Error(kind.refusal ?? '请使用原账号继续任务')
  const pending = engine.inflight.get(id)
  if (pending) return pending
  if (task.detached) throw new Error('该创作已移除，仅保留原任务记录供核对')
  if (task.recoveryPaused) {
    task.recoveryPaused = false
    await engine.save()
  }
  await restoreShared(engine, task)
  engine.reopenLost(task)
  if (task.status === 'succeeded' && (task.outputId || kind.answer)) return storedResult(engine, task)
  if (!kind.resume) throw new Error('该操作需要在原页面重试')
  const goOn = async () => {
    if (options.retryUnsubmitted) await queueAgain(engine, task)
    return kind.resume!(engine, task, options)
  }
  if (options.retryUnsubmitted) await engine.localManager.prepareRouting()
  const isAnew = options.retryUnsubmitted && hasComeToNothing(engine, task)
  return current() || isAnew ? goOn() : inScope(engine, task, goOn)
}

/** Versions of a video that differ in nothing but their subtitles have one file: only the task that made it makes it again. */
async function restoreShared(engine: Engine, task: Task): Promise<void> {
  const maker = engine.isLost(task) && engine.state.tasks.find(one => outputIdOf(one) === task.outputId)
  if (maker && maker !== task) await resume(engine, maker.id)
}

/** Sees to it that tasks which have finished once have their files before anything is made of them. */
export async function restoreOutputs(engine: Engine, ...tasks: Task[]): Promise<void> {
  for (const task of tasks)
    if (task.outputId && (task.status !== 'succeeded' || engine.isLost(task))) await resume(engine, task.id)
}

/** Jobs on this machine that failed are done anew when the user asks for it, with those of the task's parts. */
async function queueAgain(engine: Engine, task: Task): Promise<void> {
  const jobs = [task, ...engine.state.tasks.filter(other => wholeOf(other) === task.id)].flatMap(
    ({ localJob }) => localJob ?? [],
  )
  for (const job of jobs)
    if (job.status === 'failed' && !job.impossible)
      Object.assign(job, { status: 'queued', message: undefined, anew: true })
  if (jobs.length) await engine.save()
}

async function storedResult(engine: Engine, task: Task): Promise<unknown> {
  const kind = kindOf(engine.kinds, task)
  const answer = async () => {
    if (kind.answer) return kind.answer(task)
    engine.file(task.outputId)
    return engine.result(task)
  }
  return task.localBilling?.phase === 'completing' ? once(engine, task, answer) : answer()
}

/** Work that this machine has taken on is known by the task's own id. */
export async function adoptLocalJob(engine: Engine, task: Task): Promise<void> {
  if (!task.localJob || task.remoteId) return
  Object.assign(task, { submitted: true, remoteId: task.id })
  await engine.save()
}

/** Continues a task whose service works under an id of its own: asks for it, or starts it again where that is safe. */
export async function resumeRemote(
  engine: Engine,
  task: Task,
  { retryUnsubmitted }: ResumeOptions,
  { poll, restart }: { poll(): Promise<unknown>; restart(): Promise<unknown> },
): Promise<unknown> {
  if (cameToNothing(task)) return restart()
  await adoptLocalJob(engine, task)
  if (task.submitted && !task.remoteId && !retryUnsubmitted)
    throw new Error('提交结果未知且没有服务端编号，已拦截重复生成；请核对服务器任务')
  if (task.remoteId) return once(engine, task, async () => (await restoreDownload(engine, task)) ?? poll())
  return restart()
}

export const outputFile = (engine: Engine, task: Task): string =>
  join(engine.root, 'outputs', task.id + (kindOf(engine.kinds, task).output ?? '.mp4'))

/** Takes an output that was already downloaded before an interruption, when it is whole. */
export async function restoreDownload(engine: Engine, task: Task): Promise<unknown> {
  const { bytes = 0, sha256 } = task.serverResult ?? {}
  const target = outputFile(engine, task)
  const found = bytes > 0 && [target, `${target}.part`].find(file => existsSync(file) && statSync(file).size === bytes)
  if (!found || (sha256 && (await hashFile(found)) !== sha256)) return undefined
  return takeDownload(engine, task, found).catch(error => {
    if (!(error instanceof UnusableAnswer)) throw error
    return undefined // the disk may have spoilt it: it is fetched again
  })
}

/** Makes a download that has arrived whole the result of its task, if it is what was asked for. */
export async function takeDownload(engine: Engine, task: Task, found: string): Promise<unknown> {
  const kind = kindOf(engine.kinds, task)
  const target = outputFile(engine, task)
  if (kind.adopt) {
    const content = await readFile(found, 'utf8')
    const result = await proven(found, async () => readAnswer(() => kind.adopt!(engine, task, content)))
    if (found !== target) await rename(found, target)
    await engine.notify(task, 'succeeded', result)
    return kind.answer?.(task)
  }
  const media = await provenMedia(found, {
    accepts: media => validDownload(kind, media, task.serverResult),
    otherwise: '生成的音视频无法使用，请重新生成',
  })
  if (found !== target) await rename(found, target)
  return acceptOutput(engine, task, target, media)
}

export interface Check {
  accepts(media: MediaInfo): boolean
  otherwise: string
}

/** What a sound, picture or video of a service is, when it is what was asked for. */
export const provenMedia = (file: string, { accepts, otherwise }: Check): Promise<MediaInfo> =>
  proven(file, async () => {
    const media = await probe(file).catch(cause => {
      throw cause instanceof MediaError && cause.isUnreadable ? new UnusableAnswer(otherwise, { cause }) : cause
    })
    if (!accepts(media)) throw new UnusableAnswer(otherwise)
    return media
  })

/** A file of no use is kept for nobody. */
async function proven<T>(file: string, proof: () => Promise<T>): Promise<T> {
  try {
    return await proof()
  } catch (error) {
    if (error instanceof UnusableAnswer) await rm(file, { force: true })
    throw error
  }
}

/** Makes a checked file the task's output. */
export async function acceptOutput(
  engine: Engine,
  task: Task,
  file: string,
  media: MediaInfo,
  extra: Partial<Task> = {},
): Promise<TaskResult> {
  const outputId = outputIdOf(task)
  engine.register(outputId, file)
  await engine.notify(task, 'succeeded', { outputId, media, ...extra })
  return engine.result(task)
}

/** Does a download hold what the service said it made? */
export const validDownload = (kind: Pick<TaskKind, 'accepts'>, media: MediaInfo, told: ServerResult = {}): boolean =>
  media.audio && Number.isFinite(media.duration) && media.duration > 0 && (kind.accepts?.(media, told) ?? true)

export const makeOutputFolder = (engine: Engine) => mkdir(join(engine.root, 'outputs'), { recursive: true })
