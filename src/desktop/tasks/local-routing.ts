import { isPaidInPart, lastAttempt, wasUseless, wholeOf } from '../../shared/tasks/links.ts'
import { cameToNothing } from '../../shared/tasks/local-billing.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { ExecutionRoute, Operation, Task } from '../../shared/tasks/task.ts'
import { hash, stable } from '../base/digest.ts'
import { current, frozen, isUnasked } from '../models/scope.ts'
import type { AnalysisRecord } from './analysis.ts'
import type { Engine } from './engine.ts'
import { chargedKindOf, type TaskKinds } from './kinds.ts'

// Which work may run on this machine, and which stored task answers a request that was made before.

function businessPayload<P extends object>(payload: P): Omit<P, keyof ExecutionRoute> {
  const { executionMode, billingMode, routingVersion, ...business } = payload as P & Partial<ExecutionRoute>
  return business as Omit<P, keyof ExecutionRoute>
}

/** The key under which the same request is found again, wherever it ran. */
export const fingerprint = (operation: string, payload: object = {}): string =>
  hash(stable({ operation, payload: businessPayload(payload) }))

/**
 * Has work ended without a result? So has what this machine began and can't go on with, once the user asks for it again:
 * it was never paid, and the next try goes where new work goes.
 */
export function hasComeToNothing(engine: Engine, record: Task | AnalysisRecord): boolean {
  if (!cameToNothing(record) && isStranded(engine, record)) {
    record.leftToCloud = true
    const task = engine.state.tasks.find(({ id }) => id === record.id)
    // Whoever asks saves as well.
    if (task) engine.notify(task, 'failed').catch(() => {})
    else if (record.status) record.status = 'failed'
  }
  return cameToNothing(record)
}

function isStranded(engine: Engine, record: Task | AnalysisRecord): boolean {
  const { id, payload, operation, status = '', localBilling } = record
  const { localManager } = engine
  if (payload.executionMode !== 'local' || localManager.routingSnapshot().hardwareState === 'checking') return false
  const isAtWork = engine.inflight.has(id) || localManager.jobs.has(id)
  if (isUnasked() || isAtWork || wholeOf({ payload })) return false
  if (localManager.routeFor(operation, payload, undefined).executionMode === 'local') return false
  const kind = chargedKindOf(engine.kinds, record)
  const isPaid = localBilling?.phase === 'completing' || localBilling?.phase === 'settled'
  const hasResult = isPaid || ['succeeded', 'planned'].includes(status) || kind?.complete?.(engine, record)
  return !!kind?.capability && !hasResult
}

/**
 * A creation that goes on leaves behind what this machine can't go on with, whatever is asked for: the user may have written
 * the text by now, and the cloud's voices are asked in other words, because they take moods. A video with a plan needs no
 * model any more.
 */
export function leaveStranded(engine: Engine, { creationId }: { creationId?: string }): void {
  if (!creationId) return
  for (const task of engine.state.tasks as (Task & { plan?: unknown })[])
    if (task.payload.creationId === creationId && taskRule(task).open && !task.plan) hasComeToNothing(engine, task)
}

/** For work whose id is calculated from what it is: the first id whose work hasn't come to nothing. */
export async function openId(
  engine: Engine,
  idOf: (tries: number) => string,
  find: (id: string) => Task | AnalysisRecord | undefined,
): Promise<string> {
  await engine.localManager.prepareRouting()
  for (let tries = 0; ; tries++) {
    const id = idOf(tries)
    const known = find(id)
    if (!known || !hasComeToNothing(engine, known)) return id
  }
}

/**
 * An open task of the same request, else its newest finished one. A fresh run passes over that, unless it failed halfway.
 * An attempt whose answer was of no use isn't open: it stays the answer until the user wants another.
 */
export function reusableTask<O extends Operation>(
  engine: Engine,
  operation: O,
  payload: object,
  { fresh = false, retryUnsubmitted = false } = {},
): Task<O> | undefined {
  const key = fingerprint(operation, payload)
  const answering = engine.state.tasks.filter(
    task => task.operation === operation && (task.businessFingerprint ?? fingerprint(operation, task.payload)) === key,
  ) as Task<O>[]
  const same = answering.filter(task => !hasComeToNothing(engine, task as Task))
  const isOpen = (task: Task) => taskRule(task).reused && !wasUseless(task) && !task.retryTaskId // a repeat took its place
  const open = same.find(isOpen)
  if (open || !same[0]) return open
  const last = lastAttempt(same[0], engine.state.tasks)
  if (fresh) return isPaidInPart(last) ? last : undefined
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
