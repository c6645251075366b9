import { setTimeout } from 'node:timers/promises'
import { awakeLimit } from './awake.ts'

export interface Limits {
  /** Milliseconds until the deadline. */
  limit: number
  /** What is told when that has passed. */
  late: string
  /** Calls it off from outside. */
  signal?: AbortSignal
}

/**
 * The wait for something outside: a job at a service, a window, a download. It ends at its deadline, or as soon as it is
 * called off; the signal is for requests and programs that have to end with it.
 */
export class Waiting {
  readonly signal: AbortSignal
  readonly #late: string

  constructor({ limit, late, signal }: Limits) {
    const deadline = awakeLimit(limit)
    this.signal = signal ? AbortSignal.any([signal, deadline]) : deadline
    this.#late = late
  }

  /** Fails once the wait is over. */
  check(): void {
    const { aborted, reason } = this.signal
    if (aborted) throw reason?.name === 'TimeoutError' ? new Error(this.#late, { cause: reason }) : reason
  }

  /** Fails at the moment when the wait is over, and not before the pause is. */
  async pause(milliseconds: number): Promise<void> {
    this.check()
    await setTimeout(milliseconds, undefined, { signal: this.signal }).catch(() => {})
    this.check()
  }
}
