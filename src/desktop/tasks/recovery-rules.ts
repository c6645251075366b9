import type { Task } from '../../shared/tasks/task.ts'
import type { ChargedRecord } from '../models/scope.ts'
import type { AnalysisRecord } from './analysis.ts'
import type { Engine } from './engine.ts'
import type { TaskKind, TaskKinds } from './kinds.ts'
import type { EngineState } from './state.ts'

// What background recovery may touch, and what has to wait for what.

/** Everything that is charged: tasks, analyses of works, batches of materials. */
export const chargedRecords = (state: EngineState): (Task | AnalysisRecord)[] => [
  ...state.tasks,
  ...Object.values(state.workAnalyses ?? {}),
  ...Object.values(state.materialBillings ?? {}),
]

/** Did a run on this machine finish its work without its charge being settled? */
export function canRecoverLocalBilling(engine: Engine, record: Task | AnalysisRecord): boolean {
  const { id, payload, localBilling } = record
  const { phase, request, response, completion } = localBilling ?? {}
  if (payload.executionMode !== 'local' || !response || request?.request_key !== id) return false
  if ('localPartial' in record && record.localPartial) return false
  if (phase === 'completing') {
    const ended = completion?.status === 'SUCCEEDED' || completion?.status === 'FAILED'
    return ended && completion.request_key === id && completion.device_id === request.device_id
  }
  const kind = engine.kinds[record.operation] as
    | { complete?(engine: Engine, record: ChargedRecord): boolean }
    | undefined
  return phase === 'running' && !!kind?.complete?.(engine, record)
}

const ACTIVE = new Set(['queued', 'running', 'downloading', 'unknown'])

/** May a task be resumed without the user asking for it? */
export function canRecover(kinds: TaskKinds, task: Task): boolean {
  if (task.detached || task.localPlanningExhausted || task.recoveryPaused) return false
  const active = ACTIVE.has(task.status)
  const kind = kinds[task.operation] as TaskKind | undefined
  const ruled = kind?.recoverable?.(task, active)
  if (ruled !== undefined) return ruled
  if (task.talkSegments || task.alignmentSegments) return active || task.status === 'interrupted'
  return task.status === 'download-lost' || (active && !!task.remoteId)
}

const creationOf = ({ payload }: ChargedRecord) => payload.creationId ?? payload.projectId
const isOpen = ({ status }: Task) => status !== 'succeeded' && status !== 'failed'

/** Does something else carry this task on, or has something else taken its place? */
export function isDriven(engine: Engine, task: Task): boolean {
  const { tasks } = engine.state
  const { payload, operation } = task
  if (engine.preparingBatches.has(task.id) || payload.localSegmentOf || payload.alignmentParent) return true
  if (operation === 'talk' && payload.segmentOf) return true
  const isBatch = (other: Task) => other.operation === 'autopilot-batch' && other.payload.batchId === payload.batchId
  if (operation === 'autopilot' && payload.batchId && tasks.some(other => isBatch(other) && isOpen(other))) return true
  if (tasks.some(other => other.id === task.retryTaskId && other.payload.planningRetryOf === task.id)) return true
  return tasks.some(other => isOpen(other) && other.talkSegments?.some(part => partTask(part) === task.id))
}

const partTask = (part: unknown) => (part as { taskId?: string }).taskId

/** Does a task build on a result whose charge is still to be settled? */
export function dependsOn({ tasks }: EngineState, task: Task, record: ChargedRecord): boolean {
  if (record.id === task.id || record.billingOwner !== task.billingOwner) return false
  const { payload, speechId, mainId, writeId, renderId } = task
  if ([payload.speechId, payload.mainId, speechId, mainId, writeId, renderId].includes(record.id)) return true
  const creation = creationOf(record)
  if (!creation) return false
  if (creationOf(task) === creation) return true
  const isItem = (other: Task) => other.operation === 'autopilot' && other.payload.batchId === payload.batchId
  return task.operation === 'autopilot-batch' && tasks.some(other => isItem(other) && creationOf(other) === creation)
}
