/*
 * Makes tasks from a count and a snapshot and carries them through their states without changing
 * what it is given: a change comes back as a new object, so the caller has to keep the result.
 * makeTasks yields queued tasks, advance takes them to confirmation or straight to the end, and
 * confirmPhase steps through the phases until the last one finishes the task. publicationPairs
 * accepts finished tasks alone and joins them with accounts.
 */
import type { OutputFrame } from '../../../shared/creation/output-frame.ts'
import type { WorkbenchDraft } from '../draft.ts'
import type { AllocationRow } from '../library/allocate.ts'

// How a narration is made here: in phases that the user confirms. Nothing of it leaves the page.

export const phases = ['主题', '文案', '配音', '人物画面', '成片检查'] as const
const LAST = phases.length - 1

export const topics = [
  '为什么鲜花总是养不久？',
  '挑花时，先看这三个细节',
  '一束花，让日常慢下来',
  '周末来花市，怎样买更划算',
  '适合新手的三种家居鲜花',
]

export type CreationSnapshot = Partial<Omit<WorkbenchDraft, 'title' | 'mode'>> & {
  title?: string
  mode?: string
  outputFrame?: OutputFrame
  personName?: string
  appearanceName?: string
  videoResourceId?: string
  allocation?: Partial<AllocationRow>
}

export interface ProductionTask {
  id: string
  title: string
  phase: number
  state: 'queued' | 'requires_confirmation' | 'succeeded' | 'failed' | 'unknown' | 'stopped'
  artifact: 'none' | 'demo_ready'
  billing: 'not_started' | 'simulated'
  snapshot: CreationSnapshot
  source: 0 | 1
  stopped?: boolean
  approvedScript?: string
  contentRevision?: number
  singleCreation?: boolean
  outputURL?: string
  outputExtension?: 'mp4' | 'webm'
  outputPoster?: string
}

/**
 * Spread over a task as a whole, so that phase, state, artifact and billing reach the end
 * together.
 */
const done = { phase: LAST, state: 'succeeded', artifact: 'demo_ready', billing: 'simulated' } as const
const isOver = ({ state }: ProductionTask) => ['failed', 'unknown', 'succeeded'].includes(state)

export function makeTasks(count: number, snapshot: CreationSnapshot): ProductionTask[] {
  if (!Number.isInteger(count) || count < 1 || count > 20) throw new Error('每批支持1–20条，请调整数量')
  const title = (at: number) => {
    if (snapshot.mode === 'single') return snapshot.title ?? ''
    // Index 7 gives round 1 and topic index 2: the third topic with 版本2 after it. Indexes 0 to 4
    // are round 0 and get no suffix.
    const round = Math.floor(at / topics.length)
    return topics[at % topics.length]! + (round ? ` · 版本${round + 1}` : '')
  }
  // The snapshot is cloned per task, so a later change to one copy doesn't reach the others.
  return Array.from({ length: count }, (_, at) => ({
    id: crypto.randomUUID(),
    title: title(at),
    phase: 0,
    source: at % 2 ? 1 : 0,
    state: 'queued',
    artifact: 'none',
    billing: 'not_started',
    snapshot: structuredClone(snapshot),
  }))
}

export const advance = (tasks: ProductionTask[], runMode: string): ProductionTask[] =>
  tasks.map(task => {
    if (task.stopped || isOver(task)) return task
    return runMode === 'review' ? { ...task, state: 'requires_confirmation' } : { ...task, ...done }
  })

/**
 * From phase 0 it takes five confirmations: four raise the phase to 4, the fifth finishes the
 * task. In between the state stays requires_confirmation.
 */
export function confirmPhase(task: ProductionTask): ProductionTask {
  if (task.state !== 'requires_confirmation') throw new Error('当前阶段不需要确认')
  return task.phase === LAST ? { ...task, ...done } : { ...task, phase: task.phase + 1 }
}

/**
 * The phase is kept, so the task resumes where it failed. The flag is cleared because advance
 * passes over stopped tasks.
 */
export function retryTask(task: ProductionTask): ProductionTask {
  if (task.state !== 'failed') throw new Error('结果未知的任务需先查询，不能重新提交')
  return { ...task, state: 'requires_confirmation', stopped: false }
}

export const stopTask = (task: ProductionTask): ProductionTask =>
  isOver(task) ? task : { ...task, stopped: true, state: 'stopped' }

interface Pair {
  workId: string
  accountId: string
  title: string
  state: 'queued'
}

/** Every work for every account, in that order. */
export function publicationPairs(
  works: ProductionTask[],
  accounts: { id: string; connected: boolean }[],
  accountIds: string[],
): Pair[] {
  if (!works.length || !accountIds.length) throw new Error('请选择作品和发布账号')
  // A repeated id would yield the same pair twice.
  if (new Set(accountIds).size !== accountIds.length) throw new Error('账号不能重复')
  if (works.some(({ state }) => state !== 'succeeded')) throw new Error('仅可发布已完成的作品')
  // An id that isn't among the accounts counts as not connected.
  const isConnected = (id: string) => accounts.some(account => account.id === id && account.connected)
  if (!accountIds.every(isConnected)) throw new Error('账号未连接，请先检查')
  return works.flatMap(({ id: workId, title }) =>
    accountIds.map(accountId => ({ workId, accountId, title, state: 'queued' as const })),
  )
}
