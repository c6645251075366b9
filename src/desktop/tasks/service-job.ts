import { Waiting } from '../base/waiting.ts'
import type { Engine } from './engine.ts'

// Work that a service does for a task. It is ordered once, and then only asked for until the service tells how it ended.

/** What a service says of a job. */
export interface JobState {
  status?: string
  state?: string
  message?: string
}

export interface ServiceJob<Answer extends JobState> {
  ask(): Promise<Answer>
  /** Shows how far a job has come that is still open. */
  tell(answer: Answer, state: 'queued' | 'running'): Promise<unknown>
  /** Writes down that nothing will come of it, and fails. */
  fail(answer: Answer): Promise<never>
  /** What is said when the service doesn't know itself how it ended. */
  unclear(answer: Answer): string
  /** Milliseconds between two questions. */
  every: number
  /** Milliseconds until it is asked for no longer, and what is said then. It goes on all the same. */
  limit: number
  late: string
}

type Outcome = 'succeeded' | 'failed' | 'unknown'

/** Services have several names for one end. */
const OUTCOMES: Record<string, Outcome> = {
  succeeded: 'succeeded',
  failed: 'failed',
  cancelled: 'failed',
  canceled: 'failed',
  expired: 'failed',
  interrupted: 'failed',
  downloaded: 'failed', // it gave its result away, and has it no longer
  unknown: 'unknown',
}

const nameOf = ({ status, state }: JobState) => status ?? state ?? ''

/** Has its service said how it ended? */
export const hasEnded = (status = ''): boolean => !['unknown', undefined].includes(OUTCOMES[status])

/** The answer of a job that has succeeded, once it has. */
export async function succeeded<Answer extends JobState>(engine: Engine, job: ServiceJob<Answer>): Promise<Answer> {
  const waiting = new Waiting({ limit: job.limit, late: job.late, signal: engine.signal })
  while (true) {
    const answer = await job.ask()
    const outcome = OUTCOMES[nameOf(answer)]
    if (outcome === 'succeeded') return answer
    if (outcome === 'failed') return job.fail(answer)
    if (outcome === 'unknown') throw new Error(job.unclear(answer))
    await job.tell(answer, nameOf(answer) === 'queued' ? 'queued' : 'running')
    await waiting.pause(job.every)
  }
}
