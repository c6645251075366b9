import { AsyncLocalStorage } from 'node:async_hooks'
import type { ExecutionRoute, Task } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import type { Charge } from './charging.ts'
import type { LocalExecution } from './local-execution.ts'
import type { Answer, Given, ModelRoute } from './routes.ts'

// Where the task whose body is running was routed to and what it is charged as, known through every wait of that body.

/** What a charge may depend on in the input of any operation. */
export interface ChargedPayload extends Partial<ExecutionRoute> {
  projectId?: string
  creationId?: string
  characterId?: string
  speechId?: string
  mainId?: string
  duration?: number
  assetUnits?: Record<string, number> // units of each material of a batch
  text?: string
  pronunciationVersion?: number
}

/** Anything that is run and charged like a task: tasks, analyses of works, batches of materials. */
export type ChargedRecord = Pick<
  Task,
  'id' | 'billingOwner' | 'billing' | 'billingContext' | 'callContext' | 'submitted' | 'remoteId' | 'needsNewCall'
> & {
  operation: string
  payload: ChargedPayload
  plan?: { generatedArtworkFallback?: unknown; generatedArtwork?: { validated?: unknown } }
  /** How long what it is made from lasts: the account server may know that only in parts. */
  sourceSeconds?: number
}

export interface ExecutionScope extends Pick<ExecutionRoute, 'executionMode' | 'billingMode'> {
  manager: LocalExecution
  task: ChargedRecord
}

const context = new AsyncLocalStorage<{ execution?: ExecutionScope; charge?: Charge; unasked?: true }>()

export const current = (): ExecutionScope | undefined => context.getStore()?.execution
export const mode = (): 'local' | 'cloud' | undefined => current()?.executionMode
export const currentCharge = (): Charge | undefined => context.getStore()?.charge

/** Runs what the user hasn't asked for: nothing that failed is tried again in it. */
export const unasked = <T>(body: () => T): T => context.run({ ...context.getStore(), unasked: true }, body)
export const isUnasked = (): boolean => !!context.getStore()?.unasked

const execute = <T>(execution: ExecutionScope, body: () => T): T =>
  context.run({ ...context.getStore(), execution }, body)
export const runCharged = <T>(charge: Charge, body: () => T): T => context.run({ ...context.getStore(), charge }, body)

/** The route that a stored task keeps; records from before routes had a version derive their charging. */
export function frozen({ payload }: { payload?: Partial<ExecutionRoute> }): ExecutionRoute {
  const executionMode = payload?.executionMode === 'local' ? 'local' : 'cloud'
  const billingMode = executionMode === 'local' ? 'local_metered' : 'cloud_metered'
  if (payload?.routingVersion !== 1) return { executionMode, billingMode, routingVersion: 0 }
  if (payload.billingMode !== billingMode) throw new Error('原任务的执行与计费方式不匹配，请保留任务记录')
  return { executionMode, billingMode, routingVersion: 1 }
}

interface Owner {
  localManager: LocalExecution
  account?: Pick<Account, 'user'>
  save(): Promise<void>
}

/** Runs a task's body where its frozen route says. */
export async function inScope<T>(engine: Owner, task: ChargedRecord, body: () => Promise<T>): Promise<T> {
  const { executionMode, billingMode } = frozen(task)
  const scope = { executionMode, billingMode, manager: engine.localManager, task }
  if (executionMode === 'cloud') return execute(scope, body)
  return engine.localManager.authorized(
    async () => {
      const user = engine.account?.user?.id
      if (task.billingOwner && task.billingOwner !== user) throw new Error('请使用原账号继续本地任务')
      if (user) {
        task.billingOwner = user
        await engine.save()
      }
      return execute(scope, body)
    },
    { task },
  )
}

/** Answers a model route on this machine for the task that is running. */
export async function requestHere<R extends ModelRoute>(route: R, given: Given<R>): Promise<Answer<R>> {
  const scope = current()
  if (scope?.executionMode !== 'local') throw new Error('缺少本地任务上下文')
  return scope.manager.request(scope.task, route, given)
}
