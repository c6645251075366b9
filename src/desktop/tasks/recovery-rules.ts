import { creationOf, wholeOf } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { ChargedRecord } from '../models/scope.ts'
import type { AnalysisRecord } from './analysis.ts'
import type { Engine } from './engine.ts'
import { chargedKindOf, kindOf } from './kinds.ts'
import { awake } from './resting.ts'
import type { EngineState } from './state.ts'

// What background recovery may touch, and what has to wait for what.

/** Everything whose charge may be open: tasks, analyses of works, batches of materials. */
export const chargedRecords = (state: EngineState): (Task | AnalysisRecord)[] => [
  ...awake(state.tasks),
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
  return phase === 'running' && !!chargedKindOf(engine.kinds, record)?.complete?.(engine, record)
}

/** May a task be resumed without the user asking for it? */
export function canRecover({ kinds, state }: Driver, task: Task): boolean {
  if (task.detached || task.recoveryPaused) return false
  const active = !!taskRule(task).atService
  const ruled = kindOf(kinds, task).recoverable?.(task, active, state.tasks)
  return ruled ?? (task.status === 'download-lost' || (active && !!task.remoteId))
}

const driven = ({ kinds, state }: Driver, task: Task) => kindOf(kinds, task).driven?.(task, state.tasks) ?? []
type Driver = Pick<Engine, 'kinds' | 'state'>

/** Does another task carry this one on? */
export const isDriven = (engine: Driver, task: Task): boolean =>
  !!wholeOf(task) || engine.state.tasks.some(other => !taskRule(other).over && driven(engine, other).includes(task.id))

/** Does a task build on a result whose charge is still to be settled? */
export function dependsOn(engine: Driver, task: Task, record: ChargedRecord): boolean {
  if (record.id === task.id || record.billingOwner !== task.billingOwner) return false
  if ([task.payload.speechId, task.payload.mainId].includes(record.id)) return true
  const creation = creationOf(record.payload)
  if (!creation) return false
  if (creationOf(task.payload) === creation) return true
  const items = driven(engine, task)
  return engine.state.tasks.some(({ id, payload }) => items.includes(id) && creationOf(payload) === creation)
}
