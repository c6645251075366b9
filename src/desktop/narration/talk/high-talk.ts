import type { Character } from '../../../shared/library/library.ts'
import type { TalkPlan, TalkPlanSegment } from '../../../shared/narration/talk-cuts.ts'
import type { HighTalkRatio } from '../../../shared/narration/talk-quality-plan.ts'
import type { Billing, ServerResult, Task } from '../../../shared/tasks/task.ts'
import type { Account } from '../../account/account.ts'
import type { Engine } from '../../tasks/engine.ts'

export type HighRatio = Exclude<HighTalkRatio, 'source'>

/** A talk of high quality, as its task keeps it: every input is fixed by its digest before it is paid for. */
export type HighTalk = Omit<Task<'talk'>, 'talkSegments'> & {
  highQualityPlan?: TalkPlan
  highQualityAudioHash?: string
  highQualityRatio?: HighRatio
  highQualityIdentity?: { sha256: string; file: string }
  highQualitySourceRegistered?: boolean
  talkSegments?: HighTalkSegment[]
}

export interface HighTalkSegment extends TalkPlanSegment {
  requestId: string // known to the service, and never changed
  status: 'new' | 'submitting' | 'queued' | 'running' | 'succeeded' | 'failed' | 'unknown'
  audioHash?: string
  audioSeconds?: number
  continuityHash?: string
  bodyHash?: string
  submitted?: boolean // may have reached the service
  acknowledged?: boolean // the service answered
  untoldSince?: number // it has finished, and hasn't said what it made
  rejectionCode?: string
  rejectionMessage?: string
  outputId?: string
  serverResult?: ServerResult
  billing?: Billing
}

/** One run of such a task by its owner. */
export interface HighRun {
  engine: Engine
  account: Account
  task: HighTalk
  speech: Task<'speech'>
  character: Character
  folder: string
  /** Waits, and stops the run when the account is another one afterwards. */
  still<T>(wait: Promise<T>): Promise<T>
  /** Milliseconds between two questions how a segment is doing. */
  askEvery: number
}
