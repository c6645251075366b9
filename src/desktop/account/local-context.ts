import { AsyncLocalStorage } from 'node:async_hooks'
import type { ExecutionRoute, Task } from '../../shared/task.ts'
import type { ModelCall } from './gateway.ts'

// Where the task whose body is running was routed to, known through every wait of that body.

/** Anything that is run and charged like a task: tasks, analyses of works, batches of materials. */
export type ChargedRecord = Pick<
  Task,
  'id' | 'billingOwner' | 'billing' | 'billingContext' | 'callContext' | 'submitted' | 'remoteId'
> & {
  operation: string
  payload: object & Partial<ExecutionRoute>
  plan?: { generatedArtworkFallback?: unknown }
}

/** What runs models on this machine, and says which work may run here. */
export interface LocalExecution {
  routeFor(operation: string, payload: object, scope: ExecutionScope | undefined): ExecutionRoute
  assertGenerationReady(): Promise<void>
  /** Refuses a new talk of standard quality that this device can't have; one that was begun goes on. */
  assertStandardTalk(known: Task | undefined, segmentOf: string | undefined): Promise<void>
  request(task: ChargedRecord, route: string, call: ModelCall): Promise<Buffer>
  authorized<T>(run: () => Promise<T>, owner: { task: ChargedRecord }): Promise<T>
}

export interface ExecutionScope extends Pick<ExecutionRoute, 'executionMode' | 'billingMode'> {
  manager?: LocalExecution
  task: ChargedRecord
}

const scopes = new AsyncLocalStorage<ExecutionScope>()

export const current = (): ExecutionScope | undefined => scopes.getStore()
export const mode = (): 'local' | 'cloud' | undefined => current()?.executionMode

/** The route that a stored task keeps; records from before routes had a version derive their charging. */
export function frozen({ payload }: { payload?: Partial<ExecutionRoute> }): ExecutionRoute {
  const executionMode = payload?.executionMode === 'local' ? 'local' : 'cloud'
  const billingMode = executionMode === 'local' ? 'local_metered' : 'cloud_metered'
  if (payload?.routingVersion !== 1) return { executionMode, billingMode, routingVersion: 0 }
  if (payload.billingMode !== billingMode) throw new Error('原任务的执行与计费方式不匹配，请保留任务记录')
  return { executionMode, billingMode, routingVersion: 1 }
}

interface Owner {
  localManager?: LocalExecution
  account?: { user: { id: string } | null }
  save(): Promise<void>
}

/** Runs a task's body where its frozen route says. */
export async function run<T>(engine: Owner, task: ChargedRecord, body: () => Promise<T>): Promise<T> {
  const { executionMode, billingMode } = frozen(task)
  const scope = { executionMode, billingMode, manager: engine.localManager, task }
  if (executionMode === 'cloud') return scopes.run(scope, body)
  if (!engine.localManager) throw new Error('本机尚未安装创作资源，无法继续这条本地任务')
  return engine.localManager.authorized(
    async () => {
      const user = engine.account?.user?.id
      if (task.billingOwner && task.billingOwner !== user) throw new Error('请使用原账号继续本地任务')
      if (user) {
        task.billingOwner = user
        await engine.save()
      }
      return scopes.run(scope, body)
    },
    { task },
  )
}

/** Answers a model route on this machine for the task that is running. */
export async function request(route: string, call: ModelCall): Promise<Buffer> {
  const scope = current()
  if (scope?.executionMode !== 'local' || !scope.manager) throw new Error('缺少本地任务上下文')
  return scope.manager.request(scope.task, route, call)
}
