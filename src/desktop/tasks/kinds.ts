import type { BillingCapability } from '../../shared/account/billing.ts'
import type { OutputFrame } from '../../shared/creation/output-frame.ts'
import type { Operation, Task } from '../../shared/tasks/task.ts'
import type { AnalysisKinds } from './analysis.ts'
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
  /**
   * May background recovery touch an open task? Without a word from the row, work is asked for that a service knows by
   * an id, and downloads are made good. Recovery has already refused paused and detached tasks.
   */
  recoverable?(task: Task<O>, active: boolean): boolean | undefined
  /** Is a result made on this machine there and whole, so that its charge can be settled? */
  complete?(engine: Engine, task: Task<O>): boolean
  /** Where the service tells the state of a remote task: this text and the task's remote id. Under /api/ it is the account server's own. */
  statusRoute?: string
  /** What follows that address where the finished output is fetched. */
  resultPath?: string
  /** Ending of the downloaded output. */
  output?: '.wav' | '.json' | '.mp4'
  /** Turns a downloaded output that is not media into the task's result. */
  adopt?(engine: Engine, task: Task<O>, content: string): Partial<Task>
  /** The frame of a finished video that has one of its own. */
  frame?(task: Task<O>): OutputFrame | undefined
}

export type TaskKinds = { [O in Operation]?: TaskKind<O> } & AnalysisKinds
