import { existsSync } from 'node:fs'
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DISK_FULL, isDiskFull } from '../../shared/errors/disk-full.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { rename, replaceFile } from '../base/files.ts'
import type { Answer } from '../models/routes.ts'
import { isUnasked } from '../models/scope.ts'
import type { Engine } from '../tasks/engine.ts'
import { definitive, type LocalCharging } from './charge.ts'
import { byEngine } from './local-failure.ts'
import { finishers } from './results.ts'
import type { InstalledModels, Runtime, TalkJobRequest, WorkerKind, WorkerProgress } from './types.ts'
import { markedResult, outputOf } from './workers/mark.ts'

// Work of the workers: one job for each task, in a folder named after it. What was asked is written down once, a worker's
// file counts only with its mark, and what lies there half made is never taken and never overwritten.

/** What a finished job has made. */
interface Receipt {
  file: string
  bytes: number
  seconds?: number
}

export interface JobOptions {
  engine: Engine
  runtime: Runtime
  run: Runtime['run']
  charging: LocalCharging
  models(): InstalledModels
  logs: string // folder
}

export const folderOf = (engine: Engine, { id }: { id: string }): string => join(engine.root, 'local-jobs', id)
const requestFile = (folder: string) => join(folder, 'request.json')
const receiptFile = (folder: string) => join(folder, 'receipt.json')

/** Keeps an input of a job. The name stands for a whole file, and the first one stays. */
export async function keepInput(folder: string, name: string, bytes: Uint8Array): Promise<string> {
  const file = join(folder, name)
  await mkdir(folder, { recursive: true })
  if (!existsSync(file)) await replaceFile(file, bytes)
  return file
}

export class LocalJobs {
  readonly running = new Map<string, Promise<void>>()
  readonly #options: JobOptions
  /** Failures that nobody has heard of. Each is told once: a user who asks again wants another try. */
  readonly #untold = new Set<string>()

  constructor(options: JobOptions) {
    this.#options = options
  }

  /** Takes a job on and begins with it. */
  async submit(task: Task, kind: WorkerKind, request: object): Promise<{ task_id: string }> {
    const { engine } = this.#options
    if (task.localJob && task.localJob.kind !== kind) throw new Error('原本地任务用途已变化')
    const file = requestFile(folderOf(engine, task))
    await mkdir(folderOf(engine, task), { recursive: true })
    if (!existsSync(file)) await replaceFile(file, JSON.stringify(request))
    task.localJob ??= { kind, status: 'queued', startedAt: Date.now() }
    await engine.save()
    this.start(task).catch(() => {}) // stands on the job
    return { task_id: task.id }
  }

  /** The task's one pending run. */
  start(task: Task): Promise<void> {
    const pending = this.running.get(task.id)
    if (pending) return pending
    this.#untold.delete(task.id)
    const run = this.#run(task).finally(() => this.running.delete(task.id))
    this.running.set(task.id, run)
    return run
  }

  async #run(task: Task): Promise<void> {
    const { engine } = this.#options
    const job = task.localJob!
    let hasBegun = true
    try {
      if (!(await this.#finish(task))) {
        if (job.status === 'failed' && isUnasked()) throw new Error(job.message) // the user hasn't asked for another try
        await this.#clear(task)
        Object.assign(job, { status: 'running', message: undefined, anew: undefined })
        await engine.save()
        hasBegun = false
        await this.#work(task, () => {
          hasBegun = true
        })
        if (!(await this.#finish(task))) throw unconfirmed()
      }
      Object.assign(job, { status: 'succeeded', message: undefined })
    } catch (error) {
      const { message, localDefinitive } = error as Error & { localDefinitive?: boolean }
      const told = isDiskFull(message) ? DISK_FULL : message
      const status = hasBegun ? 'failed' : 'queued' // nothing has failed that never began
      Object.assign(job, { status, message: told, impossible: localDefinitive || undefined })
      this.#untold.add(task.id)
      throw error
    } finally {
      await engine.save()
    }
  }

  /** Has the worker do it, as one call of a model. */
  async #work(task: Task, begins: () => void): Promise<void> {
    const { engine, runtime, run, charging, models, logs } = this.#options
    const { kind } = task.localJob!
    await charging.inference(task, `${kind}-worker`, models()[kind]?.name ?? 'local', () =>
      run(kind, async signal => {
        begins()
        const answer = await runtime.work(kind, requestFile(folderOf(engine, task)), signal)
        if (answer.outcome === 'done') return {}
        await mkdir(logs, { recursive: true })
        await writeFile(join(logs, `worker-${task.id}.log`), answer.log, { mode: 0o600 })
        throw answer.outcome === 'impossible' ? definitive(answer.reason) : byEngine(new Error(answer.reason))
      }),
    )
  }

  /** Takes what a worker has finished, be it one of an earlier process. False when there is nothing. */
  async #finish(task: Task): Promise<boolean> {
    const { engine } = this.#options
    const { kind } = task.localJob!
    const folder = folderOf(engine, task)
    if (existsSync(receiptFile(folder))) return true
    const made = await markedResult(kind, requestFile(folder))
    if (!made) return false
    const request = JSON.parse(await readFile(requestFile(folder), 'utf8'))
    const { file, seconds } = await finishers[kind](made, request as never)
    const receipt: Receipt = { file, bytes: (await stat(file)).size, seconds }
    await replaceFile(receiptFile(folder), JSON.stringify(receipt))
    return true
  }

  /** A file without its mark may be half made. It is put aside when the user wants it made anew. */
  async #clear(task: Task): Promise<void> {
    const file = outputOf(JSON.parse(await readFile(requestFile(folderOf(this.#options.engine, task)), 'utf8')))
    if (!existsSync(file)) return
    if (!task.localJob!.anew) throw unconfirmed()
    await rename(file, `${file}.unconfirmed-${Date.now()}`)
  }

  /** How a job is doing. Asking also sees to it that it is done. */
  async state(task: Task, id: string): Promise<Answer<'audioJob'>> {
    const job = this.#jobOf(task, id)
    const receipt = await this.#receipt(task)
    if (receipt) {
      const { bytes, seconds } = receipt
      return { status: 'succeeded', download_available: true, result: { bytes, seconds } }
    }
    const { message: reason, impossible } = job
    if (reason && !this.running.has(id)) {
      if (impossible) return { status: 'failed', reason }
      if (this.#untold.delete(id)) return { status: 'unknown', reason }
    }
    this.start(task).catch(() => {})
    const { stage = 'generating', progress = null } = await this.#progress(task)
    return { status: 'running', stage, progress_percent: progress }
  }

  async result(task: Task, id: string): Promise<Buffer> {
    this.#jobOf(task, id)
    const receipt = await this.#receipt(task)
    if (!receipt) throw unheardOf()
    return readFile(receipt.file)
  }

  #jobOf(task: Task, id: string) {
    if (id !== task.id || !task.localJob) throw unheardOf()
    return task.localJob
  }

  async #receipt(task: Task): Promise<Receipt | undefined> {
    const text = await readFile(receiptFile(folderOf(this.#options.engine, task)), 'utf8').catch(() => undefined)
    return text === undefined ? undefined : JSON.parse(text)
  }

  async #progress(task: Task): Promise<Partial<WorkerProgress>> {
    const folder = folderOf(this.#options.engine, task)
    const { progress = '' } = JSON.parse(await readFile(requestFile(folder), 'utf8')) as Partial<TalkJobRequest>
    return readFile(progress, 'utf8').then(JSON.parse, () => ({}))
  }
}

const unconfirmed = () =>
  Object.assign(new Error('本地结果尚未完整确认，已保留原文件；未重复调用模型'), { code: 'LOCAL_RESULT_UNCONFIRMED' })

/** As a service answers that doesn't know a job. */
const unheardOf = () => Object.assign(new Error('本地模型请求路径无效'), { status: 404 })
