import { taskRule } from '../../shared/tasks/status.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { inScope, unasked } from '../models/scope.ts'
import type { AnalysisRecord } from './analysis.ts'
import { finishedCreation, type RemoveCreation, reconcile } from './detached-recovery.ts'
import type { Engine } from './engine.ts'
import { once, restoreDownload, resume } from './execution.ts'
import { canRecover, canRecoverLocalBilling, chargedRecords, dependsOn, isDriven } from './recovery-rules.ts'
import { awake } from './resting.ts'

const SLOTS = 2 // for work of every kind together
const AGAIN = 60_000
const PAUSE_AFTER = 6 // failures in one process
const CLEANING = 'cleaning'
const SIGNED_OUT = 401 // says nothing of the task, which goes on after the next login
const GONE = new Set([403, 404, 410])

interface Retry {
  failures: number
  after: number
}

const later = (delay: number, failures = 0): Retry => ({ failures, after: Date.now() + delay })

/**
 * Carries interrupted work of the signed-in account to a confirmed end. It asks services for what they know and settles
 * open charges; it never sends a model anything.
 */
export class TaskRecovery {
  readonly engine: Engine
  readonly interval: number
  readonly pending = new Set<string>()
  readonly retries = new Map<string, Retry>()
  readonly downloadsChecked = new Set<string>()
  lastCleanupError?: string
  readonly #remove?: RemoveCreation
  #timer?: NodeJS.Timeout

  constructor(engine: Engine, { interval = 5000, remove }: { interval?: number; remove?: RemoveCreation } = {}) {
    this.engine = engine
    this.interval = interval
    this.#remove = remove
  }

  start(): this {
    this.tick()
    this.#timer = setInterval(() => this.tick(), this.interval)
    return this
  }

  /** Work in flight finishes by itself. */
  stop(): void {
    clearInterval(this.#timer)
  }

  /** One round: starts what there is room for and answers it. None of it rejects. */
  tick(): Promise<void>[] {
    const { engine } = this
    const tasks = awake(engine.state.tasks)
    const cleaning = this.#clean()
    if (cleaning || this.pending.has(CLEANING)) return cleaning ? [cleaning] : []
    const started: (Promise<void> | undefined)[] = []
    const records = chargedRecords(engine.state)

    const unsettled = records.filter(record => canRecoverLocalBilling(engine, record))
    for (const record of unsettled) started.push(this.#settle(record))

    const waits = (task: Task) => unsettled.some(record => record === task || dependsOn(engine, task, record))
    for (const task of tasks)
      if (this.#hasRoom && this.#owns(task) && canRecover(engine, task) && !waits(task) && !isDriven(engine, task))
        started.push(this.#recover(task))

    for (const record of records)
      if (record.payload.executionMode !== 'local' && record.billing?.pending) started.push(this.#settle(record))

    for (const task of tasks)
      if (task.detached && !task.detachedOutcome && !task.detachedShared) started.push(this.#reconcile(task))
    return started.filter(work => work !== undefined)
  }

  get #hasRoom(): boolean {
    return this.pending.size < SLOTS
  }

  get #user(): string | undefined {
    return this.engine.account?.token ? this.engine.account.user?.id : undefined
  }

  #owns(record: { billingOwner?: string }): boolean {
    return !this.engine.account || (!!this.#user && record.billingOwner === this.#user)
  }

  /** Takes a slot for a piece of work, unless something is at it already or its time has not come. */
  #start(id: string, retry: string, work: () => Promise<Retry | undefined>): Promise<void> | undefined {
    const due = Date.now() >= (this.retries.get(retry)?.after ?? 0)
    if (!this.#hasRoom || !due || this.pending.has(id) || this.engine.inflight.has(id)) return undefined
    this.pending.add(id)
    return work()
      .catch(() => later(AGAIN))
      .then(next => {
        this.pending.delete(id)
        if (next) this.retries.set(retry, next)
        else this.retries.delete(retry)
      })
  }

  /** Has a round to itself: it removes tasks and files that other work might look at. */
  #clean(): Promise<void> | undefined {
    const remove = this.#remove
    const creation = remove && !this.pending.size ? finishedCreation(this.engine) : undefined
    if (!remove || !creation) return undefined
    return this.#start(CLEANING, CLEANING, async () => {
      try {
        await remove(creation)
      } catch (error) {
        this.lastCleanupError = (error as Error).message
        return later(AGAIN)
      }
    })
  }

  /** A run without work only closes the operation that an earlier run left open. */
  #settle(record: Task | AnalysisRecord): Promise<void> | undefined {
    const { engine } = this
    if (!this.#user || record.billingOwner !== this.#user) return undefined
    return this.#start(record.id, `bill-${record.id}`, async () => {
      await inScope(engine, record, () => engine.gateway.run(record, async () => undefined))
      const task = engine.state.tasks.find(({ id }) => id === record.id)
      if (task) engine.emit(engine.taskView(task)) // what is paid for costs nothing on the next press
      return undefined
    })
  }

  #reconcile(task: Task): Promise<void> | undefined {
    if (!this.#user || (task.billingOwner && task.billingOwner !== this.#user)) return undefined
    return this.#start(task.id, task.id, async () => ((await reconcile(this.engine, task)) ? undefined : later(AGAIN)))
  }

  #recover(task: Task): Promise<void> | undefined {
    const { engine } = this
    const onlyHere = task.status === 'download-lost' && !task.remoteId
    if (onlyHere && this.downloadsChecked.has(task.id)) return undefined
    return this.#start(task.id, task.id, async () => {
      try {
        if (onlyHere) {
          this.downloadsChecked.add(task.id)
          await once(engine, task, () => restoreDownload(engine, task))
        } else {
          await engine.notify(task, task.status, { recovering: true, stage: 'reconnecting' })
          await unasked(() => resume(engine, task.id))
          if (task.status === 'unknown') throw new Error(task.message)
        }
      } catch (error) {
        return this.#postpone(task, error as Error & { status?: number })
      }
    })
  }

  async #postpone(task: Task, { status = 0, message }: Error & { status?: number }): Promise<Retry | undefined> {
    if (status === SIGNED_OUT) return undefined
    if (GONE.has(status)) {
      const gone = `原任务暂不可查询（HTTP ${status}），请查看任务详情`
      await this.engine.notify(task, 'failed', { recovering: false, message: gone })
      return undefined
    }
    const failures = (this.retries.get(task.id)?.failures ?? 0) + 1
    const next = later(Math.min(60_000, 5000 * 2 ** failures), failures)
    const paused = failures >= PAUSE_AFTER
    if (taskRule(task).begun)
      await this.engine.notify(task, 'unknown', {
        recovering: !paused,
        recoveryPaused: paused,
        stage: paused ? 'recovery-paused' : 'reconnecting',
        message: paused ? `暂未确认原任务结果，自动查询已暂停；可继续查询原任务，不会重新扣费。${message}` : message,
      })
    return next
  }
}
