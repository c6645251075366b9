import { creationOf } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import { TRANSPORT } from '../account/wire.ts'
import { requestKey } from '../models/request-key.ts'
import { pathOf } from '../models/routes.ts'
import type { Engine } from './engine.ts'
import { kindOf } from './kinds.ts'
import { hasEnded } from './service-job.ts'

// Tasks whose creation was removed while they were open. They are never continued: the service is asked how they ended,
// and then what is left of the creation goes too.

const isId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{1,80}$/.test(id)

/** Asks for a detached task's end and keeps it. True when the task needs no further question. */
export async function reconcile(engine: Engine, task: Task): Promise<boolean> {
  const { account } = engine
  if (!account?.token || (task.billingOwner && task.billingOwner !== account.user?.id)) return false
  const { revision } = account
  const outcome = task.billingOwner ? await findOutcome(engine, account, task).catch(forgotten) : 'archived'
  if (!outcome || account.revision !== revision) return false
  const current = engine.state.tasks.find(({ id }) => id === task.id)
  if (!current?.detached) return true
  current.detachedOutcome = outcome
  await engine.save()
  return true
}

/** A service that no longer knows an id has answered too. */
function forgotten(error: Error & { status?: number }): string {
  if (error.status === 404 || error.status === 410) return 'unavailable'
  throw error
}

/** How the task ended at its service, "archived" when there is nobody to ask, nothing while it is open. */
async function findOutcome(engine: Engine, account: Account, task: Task): Promise<string | undefined> {
  const { status, payload, remoteId } = task
  if (taskRule(task).over) return status
  if (payload.executionMode === 'local') return task.localBilling?.phase === 'completing' ? undefined : 'archived'
  const kind = kindOf(engine.kinds, task)
  const requests = kind.requests?.(task)
  if (requests) {
    for (const { route, id, submitted, status: known } of requests) {
      if (!submitted || hasEnded(known)) continue
      if (!isId(id)) return 'archived'
      if (!hasEnded(await askAccount(account, route + id))) return undefined
    }
    return 'archived'
  }
  const { service, accountRoute } = kind
  if ((!service && !accountRoute) || !isId(remoteId)) return 'archived'
  const state = await (service
    ? askService(account, task.id, pathOf(`${service}Job`, remoteId))
    : askAccount(account, accountRoute + remoteId))
  return hasEnded(state) ? state : undefined
}

async function askAccount(account: Account, route: string): Promise<string | undefined> {
  const answer = await account.request<{ status?: string; state?: string } | undefined>(route)
  return answer?.status ?? answer?.state
}

/** Reads a state without a charge of its own: the question belongs to an operation that is over for the user. */
async function askService(account: Account, task: string, path: string): Promise<string | undefined> {
  const bytes = await account.request<Buffer>(TRANSPORT, {
    operation_key: task,
    request_key: requestKey({ method: 'GET', path }),
    method: 'GET',
    path,
    content_type: 'application/json',
    body: null,
  })
  return (JSON.parse(bytes.toString()) as { status?: string }).status
}

/** Removes what is left of a creation. */
export type RemoveCreation = (creationId: string) => Promise<unknown>

/** A removed creation whose detached tasks have come to an end, once nothing else is at work. */
export function finishedCreation(engine: Engine): string | undefined {
  if (engine.inflight.size || engine.localManager.jobs.size) return undefined
  const over = engine.state.tasks.find(isOver)
  return over && creationOf(over.payload)
}

const isOver = (task: Task): boolean =>
  !!task.detached &&
  !task.detachedShared &&
  (!!task.detachedOutcome || !!taskRule(task).over) &&
  !task.billing?.pending &&
  task.localBilling?.phase !== 'completing'
