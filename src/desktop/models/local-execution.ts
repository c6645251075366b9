import type { LocalSnapshot, RoutingSnapshot } from '../../shared/tasks/routing.ts'
import type { CallContext, ExecutionRoute, Task } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import type { Answer, Given, ModelRoute } from './routes.ts'
import type { ChargedRecord, ExecutionScope } from './scope.ts'

/** This machine as a place where models may run. It is always there; on most machines it is the one that runs none. */
export interface LocalExecution {
  /** Looks at the device once, and says where each kind of work runs. */
  prepareRouting(): Promise<RoutingSnapshot>
  /** The same, as far as it is known by now. */
  routingSnapshot(): RoutingSnapshot
  /** The route that a new operation gets for good. */
  routeFor(operation: string, payload: object, scope: ExecutionScope | undefined): ExecutionRoute
  /** Refuses new work while this device still has to be prepared for it. */
  assertGenerationReady(): Promise<void>
  standardTalk(): StandardTalk
  /** Refuses a new talk of standard quality that this device can't have; one that was begun goes on. */
  assertStandardTalk(known: Task | undefined, segmentOf: string | undefined): Promise<void>

  /** Runs the work of a task that is done here, for the account that it belongs to. */
  authorized<T>(run: () => Promise<T>, owner: { task: ChargedRecord }): Promise<T>
  /** Answers a model route for the task that is running. */
  request<R extends ModelRoute>(task: ChargedRecord, route: R, given: Given<R>): Promise<Answer<R>>
  metering: LocalMetering
  /** The jobs at work on this machine, by task. */
  jobs: ReadonlyMap<string, unknown>

  /** What the panel of local resources shows. */
  snapshot(): Promise<LocalSnapshot>
  resourceAction(request: { action: string; root?: string }): Promise<unknown>
  close(): Promise<void>
}

/** What a device has to say about talking videos of standard quality. */
export interface StandardTalk {
  available: boolean
  inCloud: boolean // for this account
  resourcesReady: boolean
}

/** Charges runs on this machine, each admitted before its first model call and completed after its body. */
export interface LocalMetering {
  run<T>(
    account: Account | undefined,
    task: ChargedRecord,
    body: () => Promise<T>,
    callContext: (task: ChargedRecord) => Promise<CallContext>,
  ): Promise<T>
  current(): { begin(): Promise<unknown> } | undefined
  inScope(): boolean
}
