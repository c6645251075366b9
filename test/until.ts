import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'

/** Every wait of a test ends by then. A quiet machine never comes near, a busy one takes its time. */
export const PATIENCE = 360_000

/** Waits until something holds, and answers it. If it never does, the failure tells `what`, and how things stand. */
export async function until<T>(
  what: string,
  holds: () => T | Promise<T>,
  state?: () => unknown,
): Promise<NonNullable<T>> {
  const started = Date.now()
  const deadline = AbortSignal.timeout(PATIENCE)
  const late = once(deadline, 'abort').then(() => undefined)
  for (;;) {
    const found = await Promise.race([holds(), late])
    if (deadline.aborted) throw new Error(`never came: ${what} ${state ? JSON.stringify(state(), null, 1) : ''}`)
    if (found) return found
    // What is long in coming is asked for less often: a test that asks all the time slows down what it waits for.
    await pause(Math.min(10 + (Date.now() - started) / 20, 100))
  }
}
