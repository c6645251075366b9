import {
  type BatchCounts,
  type BatchJob,
  type BatchRequest,
  isRejected,
  isUsersOwn,
} from '../../shared/creation/autopilot.ts'
import { wholeOf } from '../../shared/tasks/links.ts'
import type { Task, TaskStatus, TaskView } from '../../shared/tasks/task.ts'
import { turns } from '../base/turns.ts'
import { inScope } from '../models/scope.ts'
import type { Engine } from '../tasks/engine.ts'
import { once } from '../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../tasks/kinds.ts'
import { brokenChoice, prepare, resumeOne, videoOf } from './autopilot.ts'
import { checkQuality } from './quality.ts'
import { ownSteps, type Steps } from './steps.ts'

// Makes many videos on one subject, one after another, each from an angle of its own.

type Batch = Task<'autopilot-batch'>
export type BatchSummary = TaskView & { counts: BatchCounts }

const ANGLES = [
  '回答一个常见问题',
  '分享一个可操作的方法',
  '解释一个容易忽略的原因',
  '纠正一个常见误区',
  '结合用户已提供的场景说明',
  '做一次有依据的选择比较',
  '提炼一份简短检查清单',
  '从使用前的准备切入',
  '介绍用户提供内容中的关键细节',
  '从注意事项切入',
]

export const writingAngle = (position: number): string =>
  `${ANGLES[position % ANGLES.length]}，第${Math.floor(position / ANGLES.length) + 1}个不同切入点`

/** Batches whose items are still being made, by their task. */
const preparing = new Map<string, Promise<unknown>>()

export const autopilotBatchKind: TaskKind<'autopilot-batch'> = {
  drivesOthers: true,
  resume: (engine, { id }, options) => resumeBatch(engine, id, options),
  recoverable(task, active, tasks) {
    if (preparing.has(task.id)) return false
    return active || (task.status === 'failed' && itemsOf(task, tasks).some(item => isMadeByHand(tasks, item)))
  },
  repair(task, wasRunning) {
    if (wasRunning) Object.assign(task, { status: 'queued', message: '正在继续批量创作' }) // it does so by itself
  },
  driven: (task, all) => itemsOf(task, all).map(({ id }) => id),
}

const itemsOf = ({ payload }: Batch, all: Task[]) =>
  all.filter(task => task.operation === 'autopilot' && task.payload.batchId === payload.batchId)

/** Has the user brought to its end what stopped here? */
const isMadeByHand = (tasks: Task[], item: Task) => item.status === 'failed' && !!videoOf(tasks, item)

export function counts({ jobs = [] }: Pick<Batch, 'jobs'>): BatchCounts {
  const count = (...statuses: BatchJob['status'][]) => jobs.filter(({ status }) => statuses.includes(status)).length
  return {
    total: jobs.length,
    completed: count('succeeded'),
    failed: count('failed', 'unknown'),
    pending: count('queued', 'running'),
  }
}

const summary = (engine: Engine, batch: Batch): BatchSummary => ({ ...engine.taskView(batch), counts: counts(batch) })

async function announce(engine: Engine, batch: Batch, status: TaskStatus, message: string): Promise<void> {
  const known = counts(batch)
  const progress = known.total ? Math.round(((known.total - known.pending) / known.total) * 100) : 0
  await engine.notify(batch, status, { message, progress, ...known })
}

function assertOwner({ account }: Engine, batch: Batch | undefined): asserts batch is Batch {
  if (!batch) throw new Error('批量创作不存在')
  if (account && (!account.token || account.user?.id !== batch.billingOwner))
    throw new Error('请使用原账号继续批量创作')
}

const isId = (kind: string, id: unknown) =>
  typeof id === 'string' && new RegExp(`^${kind}-[A-Za-z0-9-]{16,80}$`).test(id)

export async function submit(engine: Engine, input: BatchRequest, steps: Steps = ownSteps): Promise<BatchSummary> {
  const { batchId, creationIds, ...choices } = input
  const { account, state } = engine
  if (!isId('batch', batchId)) throw new Error('批次编号无效')
  if (account && !(account.token && account.user)) throw new Error('请先登录岚音')
  const submitted = () => {
    const known = state.tasks.find(one => one.operation === 'autopilot-batch' && one.payload.batchId === batchId)
    if (!known) return undefined
    assertOwner(engine, known as Batch)
    return summary(engine, known as Batch)
  }
  const known = submitted()
  if (known) return known
  const distinct = Array.isArray(creationIds) && new Set(creationIds).size === creationIds.length
  if (!distinct || !creationIds.length || creationIds.length > 100 || !creationIds.every(id => isId('creation', id)))
    throw new Error('请选择1–100条创作数量')
  const isUsed = ({ operation, payload }: Task) =>
    operation === 'autopilot' && creationIds.includes(payload.creationId!)
  if (state.tasks.some(isUsed)) throw new Error('创作记录已用于其他任务')
  const quality = await checkQuality(engine, choices)
  if (!choices.projectId || !choices.duration || brokenChoice(engine, choices))
    throw new Error('请检查主题、目标时长、出镜形象与音色')
  const since = submitted() // a second click may have been faster
  if (since) return since

  const { projectId, characterId, voiceId, direction, duration } = choices
  const { aspectRatio, subtitlePreset, visualElements, materials } = choices
  const look = { aspectRatio, subtitlePreset, visualElements, materials }
  const common = { projectId, characterId, voiceId, direction, duration, ...look, ...quality }
  const count = creationIds.length
  const payload = { batchId, projectId, creationIds, common, count }
  const batch = await engine.task('autopilot-batch', payload, { billingOwner: account?.user?.id })
  batch.jobs = []
  await announce(engine, batch, 'queued', `正在准备批量创作 ${count} 条`)
  const items = register(engine, batch).finally(() => preparing.delete(batch.id))
  preparing.set(batch.id, items)
  await items
  await announce(engine, batch, 'queued', `批量创作 ${count} 条 · 等待开始`)
  resumeBatch(engine, batch.id, {}, steps).catch(() => {}) // stands on the batch
  return summary(engine, batch)
}

const isDeleted = ({ state }: Engine, creationId: string) => !!state.deletedCreationIds?.includes(creationId)

/** Makes the one-click tasks that the batch still lacks. */
const register = (engine: Engine, batch: Batch): Promise<void> =>
  inScope(engine, batch, async () => {
    const { creationIds, common, batchId, count } = batch.payload
    const { quality, resolution, priceVersion, configVersion } = common
    const verified = { quality, resolution, ...(quality === 'high' && { priceVersion, configVersion }) }
    const jobs = (batch.jobs ??= [])
    for (const [position, creationId] of creationIds.entries()) {
      if (jobs.some(job => job.creationId === creationId)) continue
      if (isDeleted(engine, creationId)) jobs.push({ creationId, status: 'cancelled' })
      else {
        const writingBatch = { index: position + 1, count, angle: writingAngle(position), recent: [] }
        const item = await prepare(engine, { ...common, creationId, batchId, writingBatch }, verified)
        jobs.push({ creationId, taskId: item.id, status: item.status === 'succeeded' ? 'succeeded' : 'queued' })
      }
      await engine.save()
    }
  })

const inTurn = turns<Engine>()

/** Goes on with a batch. What has failed is the user's: only at their word it is tried again. */
export async function resumeBatch(
  engine: Engine,
  id: string,
  options: ResumeOptions = {},
  steps: Steps = ownSteps,
): Promise<BatchSummary> {
  const batch = engine.find('autopilot-batch', id)
  assertOwner(engine, batch)
  if (batch.status === 'succeeded') return summary(engine, batch)
  return once(engine, batch, () =>
    inTurn(engine, async () => {
      await preparing.get(id)
      await register(engine, batch)
      await work(engine, batch, options, steps)
      return summary(engine, batch)
    }),
  )
}

async function work(engine: Engine, batch: Batch, options: ResumeOptions, steps: Steps): Promise<void> {
  const jobs = batch.jobs!
  for (const [position, job] of jobs.entries()) {
    if (job.status === 'succeeded' || job.status === 'cancelled') continue
    const { completed, total } = counts(batch)
    if (batch.pauseRequested) return announce(engine, batch, 'paused', `已暂停 · 已完成 ${completed}/${total} 条`)
    const item = engine.find('autopilot', job.taskId)
    if (isDeleted(engine, job.creationId)) job.status = 'cancelled'
    else if (!item) Object.assign(job, { status: 'failed', message: '原创作已删除' })
    else if (isMadeByHand(engine.state.tasks, item)) await runOne(job, item, () => resumeOne(engine, item.id))
    else if (await isGoneOnWith(engine, item)) Object.assign(job, { status: 'cancelled', message: '已由你手动创作' })
    else if (job.status !== 'failed' || options.retryUnsubmitted) {
      await freezeContext(engine, jobs.slice(0, position), item)
      job.status = 'running'
      batch.current = position + 1
      const message = `正在创作第 ${batch.current}/${total} 条 · 已完成 ${completed} 条`
      await announce(engine, batch, 'running', message)
      const stop = await runOne(job, item, () => resumeOne(engine, item.id, options, steps))
      if (stop) {
        batch.pauseRequested = true
        return announce(engine, batch, 'paused', stop)
      }
    }
    await engine.save()
  }
  const { completed, failed, total } = counts(batch)
  const open = jobs.some(({ status }) => status === 'unknown')
  const status = open ? 'unknown' : failed ? 'failed' : 'succeeded' // what the user has deleted is no failure
  await announce(engine, batch, status, `已完成 ${completed}/${total} 条${failed ? ` · ${failed} 条需处理` : ''}`)
}

/** Is the user at it themselves? Then nothing is written over it, nor made and charged beside it. */
async function isGoneOnWith(engine: Engine, item: Task<'autopilot'>): Promise<boolean> {
  const { creationId } = item.payload
  const { creatorDrafts = {} } = (await engine.pageState?.().catch(() => null)) ?? {}
  if (isUsersOwn(creatorDrafts[creationId]?.script, item)) return true
  // Of a script that was refused nothing more is made here: whatever there is of it, they had made.
  const { durationValidation } = item
  const own = durationValidation?.attempts.map(({ speechId }) => speechId)
  const isByHand = (task: Task) =>
    ['speech', 'talk'].includes(task.operation) && task.payload.creationId === creationId && !wholeOf(task)
  return (
    !!durationValidation &&
    isRejected(durationValidation) &&
    engine.state.tasks.some(task => isByHand(task) && task.status !== 'failed' && !own!.includes(task.id))
  )
}

/** Tells a script how those before it began. Told once: an item that is continued asks for the same script again. */
async function freezeContext(engine: Engine, before: BatchJob[], item: Task<'autopilot'>): Promise<void> {
  const { writingBatch } = item.payload
  if (item.batchContextFrozen || !writingBatch) return
  const scripts = before.flatMap(({ taskId }) => engine.find('autopilot', taskId)?.script || [])
  writingBatch.recent = scripts.slice(-4).map(script => script.slice(0, 160))
  item.batchContextFrozen = true
  await engine.save()
}

/** Answers why the whole batch has to stop, when it does. */
async function runOne(job: BatchJob, item: Task, run: () => Promise<unknown>): Promise<string | undefined> {
  try {
    await run()
    job.status = 'succeeded'
    delete job.message
  } catch (error) {
    const { message, status, code } = error as Error & { status?: number; code?: string }
    Object.assign(job, { status: item.status === 'unknown' ? 'unknown' : 'failed', message })
    if (code === 'INSUFFICIENT_BALANCE') return '积分不足，充值后可继续未完成的创作'
    if (status === 401 || status === 403) return '账号授权已变化，请重新登录后继续'
  }
}

export async function control(
  engine: Engine,
  { id, action }: { id: string; action: 'pause' | 'resume' },
  steps: Steps = ownSteps,
): Promise<BatchSummary> {
  const batch = engine.find('autopilot-batch', id)
  assertOwner(engine, batch)
  if (action !== 'pause' && action !== 'resume') throw new Error('批量操作无效')
  batch.pauseRequested = action === 'pause'
  await engine.save()
  if (action === 'resume')
    resumeBatch(engine, id, { retryUnsubmitted: true }, steps).catch(() => {}) // stands on the batch
  else if (engine.inflight.has(id)) await announce(engine, batch, batch.status, '当前这条完成后暂停')
  else await announce(engine, batch, 'paused', '批量创作已暂停')
  return summary(engine, batch)
}
