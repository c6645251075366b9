import { setTimeout as pause } from 'node:timers/promises'

/** Every wait of a test ends by then. A quiet machine never comes near, a busy one takes its time. */
export const PATIENCE = 360_000

/**
 * Waits until something holds, and answers it. If it never does, the failure tells `what`, and how things stand: as long
 * as that changes, nobody loses patience.
 */
export async function until<T>(
  what: string,
  holds: () => T | Promise<T>,
  state?: () => unknown,
): Promise<NonNullable<T>> {
  const started = Date.now()
  let [end, stood] = [started + PATIENCE, '']
  for (;;) {
    const answered = new AbortController()
    const late = pause(end - Date.now(), undefined, { signal: answered.signal, ref: false }).catch(() => undefined)
    const found = await Promise.race([holds(), late]).finally(() => answered.abort())
    if (found) return found
    const stands = state ? JSON.stringify(state(), null, 1) : ''
    if (stands !== stood) [end, stood] = [Date.now() + PATIENCE, stands]
    if (Date.now() >= end) throw new Error(`never came: ${what} ${stands}`)
    // What is long in coming is asked for less often: a test that asks all the time slows down what it waits for.
    await pause(Math.min(10 + (Date.now() - started) / 20, 100))
  }
}
