import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { join, sep } from 'node:path'
import type { ProgressEvent } from '../../shared/contract.ts'
import { latest } from '../../shared/latest.ts'
import type { PreferencesStore } from '../../shared/library/preferences.ts'
import type { StoredState } from '../../shared/page-state.ts'
import { creationOf, wasUseless, wholeOf } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type {
  Operation,
  Task,
  TaskBase,
  TaskInputs,
  TaskLinks,
  TaskResult,
  TaskStatus,
  TaskView,
} from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import { hash, stable } from '../base/digest.ts'
import { flushFiles, isThere, replaceFileSync } from '../base/files.ts'
import { followedFiles } from '../base/moved-folder.ts'
import { cloudDevice } from '../models/cloud-device.ts'
import { createGateway, type Gateway } from '../models/gateway.ts'
import type { LocalExecution } from '../models/local-execution.ts'
import { analysisKinds } from './analysis.ts'
import { kindOf, largeOf, type ResumeOptions, type TaskKinds } from './kinds.ts'
import { createPayload, fingerprint, leaveStranded, reusableTask } from './local-routing.ts'
import { RecordStore } from './records.ts'
import { bytesOf, type EngineState, freshState, outputIdOf, repair } from './state.ts'

export interface EngineOptions {
  kinds?: TaskKinds
  account?: Account
  emit?(event: ProgressEvent): void
  /** The address under which the page finds a media id. */
  url?(mediaId: string): string
}

interface Wish extends ResumeOptions {
  fresh?: boolean
  /** Whose a new task is, for work that nobody else may go on with: its first save says so already. */
  billingOwner?: string
}

/**
 * Keeps every long operation and every media file of the library in one document. Features are functions that take
 * the engine first; they change its records in place and then `save`.
 */
export class Engine {
  readonly root: string
  readonly storeFile: string
  /** There were no records. */
  readonly isNew: boolean
  readonly kinds: TaskKinds
  readonly emit: (event: ProgressEvent) => void
  readonly url: (mediaId: string) => string
  state: EngineState
  /** The pending run of each task id, so that whoever asks for a running task joins it. */
  readonly inflight = new Map<string, Promise<unknown>>()
  account?: Account
  gateway: Gateway
  /** This machine, as a place where models may run. */
  localManager: LocalExecution = cloudDevice
  libraryPreferences?: PreferencesStore
  /** The state that the page has saved; the names that the user gave are in it. */
  pageState?(): Promise<StoredState | null>
  /** Asks the user before materials are imported and analysed for credits. */
  confirmMaterialImport?(files: string[], projectId: string): Promise<boolean>
  readonly #records: RecordStore
  /** Files that records name since the last save. */
  readonly #made = new Set<string>()
  readonly #leaving = new AbortController()
  #closing?: Promise<void>
  #ended = false

  constructor(root: string, { kinds = {}, account, emit = () => {}, url = id => id }: EngineOptions = {}) {
    mkdirSync(root, { recursive: true })
    this.root = root
    this.storeFile = join(root, 'media-tasks.json')
    this.isNew = !existsSync(this.storeFile)
    this.kinds = { ...analysisKinds, ...kinds }
    this.account = account
    this.gateway = createGateway(this)
    this.emit = emit
    this.url = url
    this.#records = new RecordStore(this.storeFile, this.kinds)
    this.state = this.#read()
    this.state.files = followedFiles(root, this.state.files)
  }

  #read(): EngineState {
    // A folder that can't be written stops the start.
    if (this.isNew) replaceFileSync(this.storeFile, JSON.stringify(freshState(), null, 2))
    try {
      return repair(this.#records.read(), this.kinds)
    } catch (cause) {
      throw new Error('本机任务记录无法读取，请保留原文件后修复', { cause })
    }
  }

  /** Resolves when everything changed so far is on disk; await it before anything is sent. */
  readonly save = latest(async () => {
    if (this.#ended) await new Promise(() => {})
    this.#ended = !!this.#closing
    await this.#records.write(this.state, () => this.#flushMade(), this.#ended)
  })

  /** How many saves there have been. */
  get saves(): number {
    return this.#records.saves
  }

  /** Has a task changed, or come, after so many saves? */
  changedAfter(saves: number, { id }: Task): boolean {
    return this.#records.changedAfter(saves, id)
  }

  /** The tasks that have been deleted since. */
  goneAfter(saves: number): string[] {
    return this.#records.gone.flatMap(({ id, round }) => (round > saves ? id : []))
  }

  /** Those at rest that have one of these words in them, without waking the others; `words` may shrink meanwhile. */
  naming(tasks: Task[], words: Set<string>): Iterable<Task> {
    return this.#records.naming(tasks, words)
  }

  async #flushMade(): Promise<void> {
    const files = [...this.#made]
    this.#made.clear()
    try {
      await flushFiles(files)
    } catch (error) {
      for (const file of files) this.#made.add(file)
      throw error
    }
  }

  /** Saves a last time. What still runs gets no further than its next save, as if the process had ended there. */
  close(): Promise<void> {
    this.#closing ??= this.save().finally(() => this.#leaving.abort(new Error('客户端已关闭')))
    return this.#closing
  }

  /** Ends every wait with the library. */
  get signal(): AbortSignal {
    return this.#leaving.signal
  }

  /** Names a file for the page; the caller saves. */
  register(id: string, file: string): string {
    this.state.files[id] = file
    this.keep(file)
    return this.url(id)
  }

  /** A record names this file of the library from now on: the next save puts it on the disk first. */
  keep(file: string): void {
    if (file.startsWith(this.root + sep)) this.#made.add(file)
  }

  /** Is the file of a media id there, whole as far as its record tells? */
  has(id: string | undefined): boolean {
    return id !== undefined && isThere(this.state.files[id], bytesOf(this.state, id))
  }

  file(id: string | undefined): string {
    if (!this.has(id)) throw new Error('本机媒体文件已失联，请重新导入')
    return this.state.files[id!]!
  }

  /** The stored task of an id, when it is one of this operation. */
  find<O extends Operation>(operation: O, id: string | undefined): Task<O> | undefined {
    return this.state.tasks.find(task => task.id === id && task.operation === operation) as Task<O> | undefined
  }

  /** All of this operation, the newest first. */
  all<O extends Operation>(operation: O): Task<O>[] {
    return this.state.tasks.filter(task => task.operation === operation) as Task<O>[]
  }

  /**
   * The task that already answers this request, or a new one, and so a new key and price. In place of an answer of no use
   * there is one only at the user's word: `fresh`, or `retryUnsubmitted`.
   */
  async task<O extends Operation>(operation: O, payload: TaskInputs[O], wish: Wish = {}): Promise<Task<O>> {
    await this.localManager.prepareRouting() // where it runs is decided for good
    const { deletedCreationIds = [], deletedProjectIds = [] } = this.state
    if (deletedCreationIds.includes(payload.creationId!) || deletedProjectIds.includes(payload.projectId!))
      throw new Error('该创作或工程已删除，请新建创作')
    leaveStranded(this, payload)
    const known = reusableTask(this, operation, payload, wish)
    if (known) {
      this.reopenLost(known)
      if (known.status === 'failed' && !known.submitted && !this.kinds[operation]?.countsAttempts) {
        startAttempt(known)
        known.status = 'new'
      }
      return known
    }
    const before = reusableTask(this, operation, payload)
    const businessFingerprint = fingerprint(operation, payload)
    const routed = createPayload(this, operation, payload as TaskInputs[O] & TaskLinks)
    const id = randomUUID().replaceAll('-', '')
    const useless = before && wasUseless(before) ? before : undefined
    if (useless) useless.retryTaskId = id // who waits for that one follows this one
    const task = await this.add({
      id,
      operation,
      payload: routed,
      fingerprint: hash(stable({ operation, ...routed })),
      businessFingerprint,
      status: 'new',
      createdAt: Date.now(),
      ...(wish.billingOwner && { billingOwner: wish.billingOwner }),
    } as unknown as Task<O>)
    if (useless) this.emit(this.taskView(useless as Task))
    return task
  }

  /** Has a finished task lost its file? */
  isLost(task: TaskBase): boolean {
    const { status, outputId, artifactOnly, media } = task
    if (status !== 'succeeded' || !outputId || artifactOnly) return false
    const isOwn = outputId === outputIdOf(task) // nobody has to look for its record then
    return !(isOwn ? isThere(this.state.files[outputId], media?.bytes) : this.has(outputId))
  }

  /**
   * Opens such a task again. Its work is paid for: a service is asked for what it has made, and what was made here is made
   * again of what it was made of.
   */
  reopenLost(task: TaskBase): void {
    if (this.isLost(task)) this.#setStatus(task as Task, 'download-lost')
  }

  /** The large members of a task that is done are frozen. Where work on it goes on, they can be changed again. */
  #setStatus(task: Task, status: TaskStatus): void {
    const before = largeOf(this.kinds, task)
    task.status = status
    if (largeOf(this.kinds, task) === before) return
    const members = task as unknown as Record<string, unknown>
    for (const name of before) if (name in members) members[name] = structuredClone(members[name])
  }

  /** Keeps a new task; it is on disk before anything is done for it. */
  async add<O extends Operation>(task: Task<O>): Promise<Task<O>> {
    this.state.tasks.unshift(task as unknown as Task)
    await this.save()
    return task
  }

  /** Changes a task's status, saves, and then tells the page. */
  async notify<O extends Operation>(task: Task<O>, status: TaskStatus, extra: Partial<Task<O>> = {}): Promise<void> {
    const ended = task.status === 'failed' || task.status === 'download-lost'
    if (ended && taskRule({ status }).active) startAttempt(task)
    this.#setStatus(task as unknown as Task, status)
    Object.assign(task, { updatedAt: Date.now(), eventSequence: (task.eventSequence ?? 0) + 1 }, extra)
    if (taskRule({ status }).ended) task.recovering = task.recoveryPaused = false
    const event = { ...this.taskView(task), projectId: task.payload.projectId, progress: null, ...extra }
    await this.save()
    this.emit(event as TaskView)
  }

  taskView<O extends Operation>(task: Task<O>): TaskView<O> {
    return { ...task, ...this.#shown(task) } as unknown as TaskView<O>
  }

  /** The same for lists: what is done comes without its large members. */
  listed(task: Task): TaskView {
    const large = largeOf(this.kinds, task)
    const names = Object.keys(task).filter(name => !large.includes(name))
    const members = names.map(name => [name, task[name as keyof Task]])
    return { ...Object.fromEntries(members), ...this.#shown(task) } as unknown as TaskView
  }

  #shown<O extends Operation>(task: Task<O>) {
    const { payload, outputId, artifacts = {} } = task
    const kind = kindOf(this.kinds, task)
    const executing = this.inflight.has(task.id)
    const creationId = creationOf(payload) || undefined
    return {
      executing,
      attentionRequired:
        !executing && (!!task.recoveryPaused || task.status === 'unknown' || task.status === 'interrupted'),
      renderStalled: executing && !!kind.isStalled?.(task),
      recoverable: kind.holdsEnough?.(task) ?? (!!task.remoteId || !task.submitted),
      creationId,
      payload: { ...payload, creationId },
      internal: isInternal(task),
      url: outputId && this.url(outputId),
      artifacts,
      artifactURLs: Object.fromEntries(Object.entries(artifacts).map(([name, id]) => [name, this.url(id)])),
    }
  }

  result<O extends Operation>(task: Task<O>): TaskResult {
    return {
      subtitleMode: task.payload.subtitleMode ?? 'burned',
      id: task.id,
      outputId: task.outputId,
      remoteId: task.remoteId,
      url: task.outputId && this.url(task.outputId),
      outputFrame: task.payload.outputFrame,
      warnings: task.warnings ?? [],
      artifacts: task.artifacts ?? {},
      ...task.media,
      ...kindOf(this.kinds, task).result?.(task),
    }
  }
}

/** Does it only serve other work? */
export const isInternal = (task: TaskBase & { payload: TaskLinks }): boolean =>
  !!(task.artifactOnly || wholeOf(task) || (task.aside && task.status !== 'succeeded'))

/** A new try of the same task: what the page held of the last one no longer counts. */
export function startAttempt(task: TaskBase): void {
  task.progressAttempt = (task.progressAttempt ?? 0) + 1
  task.progress = null
  delete task.message
}
