import type { BillingCapability } from '../../shared/account/billing.ts'
import type { MediaInfo } from '../../shared/library/media.ts'
import type { Operation, ServerResult, Task, TaskResult, TaskStatus } from '../../shared/tasks/task.ts'
import type { JobService } from '../models/routes.ts'
import type { ChargedRecord } from '../models/scope.ts'
import type { AnalysisKinds } from './analysis.ts'
import type { Engine } from './engine.ts'

// Everything that differs from operation to operation, one row each. A feature brings its own row.

export interface ResumeOptions {
  /**
   * The user allows another attempt: of a request that may have been handed over without an id coming back, or in place
   * of an answer that was of no use.
   */
  retryUnsubmitted?: boolean
}

export interface TaskKind<O extends Operation = Operation> {
  /** Members that only work on this very task needs, and changes while it isn't done. */
  large?: (keyof Task<O> & string)[]
  /** What is asked of the payload of all that is done. Whoever wants more of such a task has to wait for the disk. */
  told?: (keyof Task<O>['payload'] & string)[]
  /** What the operation is charged as; nothing when it is not charged by itself. */
  capability?(payload: Task<O>['payload']): BillingCapability | undefined
  /** It only drives other tasks, and so runs wherever they can. */
  drivesOthers?: true
  /** Said to other accounts than its owner's, who don't see it in their lists either. */
  refusal?: string

  /** Continues a stored task; without it the user starts the operation again where it began. */
  resume?(engine: Engine, task: Task<O>, options: ResumeOptions): Promise<unknown>
  /**
   * May background recovery touch an open task? Without a word from the row, work is asked for that a service knows by
   * an id, and downloads are made good. Recovery has already refused paused and detached tasks.
   */
  recoverable?(task: Task<O>, active: boolean, all: Task[]): boolean | undefined
  /** Can it go on from what it holds, without another paid request? Without a word, when that is asked for or not sent. */
  holdsEnough?(task: Task<O>): boolean | undefined
  /** Tasks that it carries on itself while it is open. */
  driven?(task: Task<O>, all: Task[]): string[]
  /** Each of its runs counts as a new attempt by itself. */
  countsAttempts?: true
  /** Has a run that is under way stopped telling how far it is? */
  isStalled?(task: Task<O>): boolean
  /** Brings a stored task to where the end of the last process left it. */
  repair?(task: Task<O>, wasRunning: boolean): void

  /** Is a result made on this machine there and whole, so that its charge can be settled? */
  complete?(engine: Engine, task: Task<O>): boolean
  /** The model service that does its work as a job. */
  service?: JobService
  /** Where the account server tells the state of work of its own: this text and the task's remote id. */
  accountRoute?: string
  /** The requests of a task that the account server knows as several pieces of work. */
  requests?(task: Task<O>): RemoteRequest[] | undefined
  /** Ending of the downloaded output. */
  output?: '.wav' | '.json' | '.mp4'
  /** Is a downloaded file what the service said it made? Sound of some length always has to be there. */
  accepts?(media: MediaInfo, told: ServerResult): boolean
  /** Turns a downloaded output that is not media into the task's result. */
  adopt?(engine: Engine, task: Task<O>, content: string): Partial<Task<O>>
  /** The answer of a finished task that has no media. */
  answer?(task: Task<O>): unknown
  /** What is told of a finished task beside its media. */
  result?(task: Task<O>): Partial<TaskResult>
}

export interface RemoteRequest {
  /** Where its state is told. */
  route: string
  id?: string
  submitted?: boolean
  status?: string
}

export type TaskKinds = { [O in Operation]?: TaskKind<O> } & AnalysisKinds

/** For work that begins in the background: after a start nobody is at a new one, and the user lets it go on. */
export function repairUnbegun(task: { status: TaskStatus }): void {
  if (task.status === 'new') task.status = 'unknown'
}

/** What the rows of all that is charged have in common, tasks and analyses alike. */
interface ChargedKind {
  capability?: unknown // what has none only drives other work, and goes on with that
  complete?(engine: Engine, record: ChargedRecord): boolean
}

export const chargedKindOf = (kinds: TaskKinds, { operation }: { operation: keyof TaskKinds }) =>
  kinds[operation] as ChargedKind | undefined

/** The row of a task, for those who don't look into it. */
export const kindOf = <O extends Operation>(kinds: TaskKinds, { operation }: { operation: O }): TaskKind<O> =>
  (kinds[operation] ?? {}) as TaskKind<O>

export const isDone = ({ status }: { status: TaskStatus }): boolean => status === 'succeeded' || status === 'planned'

/** The large members of a task that is done. Lists come without them, and nothing is changed in them: new ones take their place. */
export const largeOf = (kinds: TaskKinds, task: Task): readonly string[] =>
  (isDone(task) && kindOf(kinds, task).large) || NONE
const NONE: readonly string[] = []
