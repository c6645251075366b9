import type { BillingCapability } from '../../shared/billing.ts'
import type { Operation, Task } from '../../shared/task.ts'
import type { Engine } from './engine.ts'

// Everything that differs from operation to operation, one row each. A feature brings its own row.

export interface ResumeOptions {
  /** The user allows another attempt of a request that may have been handed over without an id coming back. */
  retryUnsubmitted?: boolean
}

export interface TaskKind<O extends Operation = Operation> {
  /** What the operation is charged as; nothing when it is not charged by itself. */
  capability?(payload: Task<O>['payload']): BillingCapability | undefined
  /** Continues a stored task; without it the user starts the operation again where it began. */
  resume?(engine: Engine, task: Task<O>, options: ResumeOptions): Promise<unknown>
  /** May background recovery touch an open task? Recovery has already refused paused and detached ones. */
  recoverable?(task: Task<O>, active: boolean): boolean
  /** Is a result made on this machine whole, so that its charge can be settled? */
  complete?(engine: Engine, task: Task<O>): boolean
  /** Where the service tells the state of a remote task: this text and the task's remote id. */
  statusRoute?: string
  /** Ending of the downloaded output. */
  output?: '.wav' | '.json' | '.mp4'
  /** Turns a downloaded output that is not media into the task's result. */
  adopt?(engine: Engine, task: Task<O>, content: string): Partial<Task>
}

/** Charged records that are no tasks: batches of materials and analyses of works, by what they look at. */
export type AnalysisKind = Pick<TaskKind, 'capability' | 'complete'>

export type TaskKinds = { [O in Operation]?: TaskKind<O> } & { image?: AnalysisKind; video?: AnalysisKind }
