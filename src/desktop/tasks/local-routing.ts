import { lastAttempt, wasUseless } from '../../shared/tasks/links.ts'
import { cameToNothing } from '../../shared/tasks/local-billing.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { ExecutionRoute, Operation, Task } from '../../shared/tasks/task.ts'
import { hash, stable } from '../base/digest.ts'
import { current, frozen } from '../models/scope.ts'
import type { Engine } from './engine.ts'
import type { TaskKinds } from './kinds.ts'

// Which work may run on this machine, and which stored task answers a request that was made before.

export function businessPayload<P extends object>(payload: P): Omit<P, keyof ExecutionRoute> {
  const { executionMode, billingMode, routingVersion, ...business } = payload as P & Partial<ExecutionRoute>
  return business as Omit<P, keyof ExecutionRoute>
}

/** The key under which the same request is found again, wherever it ran. */
export const fingerprint = (operation: string, payload: object = {}): string =>
  hash(stable({ operation, payload: businessPayload(payload) }))

/**
 * An open task of the same request, else its newest finished one unless a fresh run is asked for. An attempt whose answer
 * was of no use isn't open: it stays the answer until the user wants another.
 */
export function reusableTask<O extends Operation>(
  engine: Pick<Engine, 'state'>,
  operation: O,
  payload: object,
  { fresh = false, retryUnsubmitted = false } = {},
): Task<O> | undefined {
  const key = fingerprint(operation, payload)
  const answering = engine.state.tasks.filter(
    task => task.operation === operation && (task.businessFingerprint ?? fingerprint(operation, task.payload)) === key,
  ) as Task<O>[]
  const same = answering.filter(task => !cameToNothing(task))
  const isOpen = (task: Task) => taskRule(task).reused && !wasUseless(task) && !task.retryTaskId // a repeat took its place
  const open = same.find(isOpen)
  if (open || fresh || !same[0]) return open
  const last = lastAttempt(same[0], engine.state.tasks)
  return retryUnsubmitted && wasUseless(last) ? undefined : last
}

/** Adds the route that a new task keeps for good. */
export function createPayload<P extends object>(
  engine: Pick<Engine, 'localManager'>,
  operation: keyof TaskKinds,
  payload: P,
): P & ExecutionRoute {
  const scope = current()
  const parent = scope && frozen(scope.task)
  if (parent?.routingVersion === 0) return { ...payload, ...parent }
  return { ...payload, ...engine.localManager.routeFor(operation, payload, scope) }
}
