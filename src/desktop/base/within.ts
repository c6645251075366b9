import { whenAwakeFor } from './awake.ts'

/** Waits for work at most so many milliseconds; the work itself goes on. */
export async function within<T>(time: number, work: Promise<T>, late: string | (() => Error)): Promise<T> {
  let stop = () => {}
  const limit = new Promise<never>((_, reject) => {
    stop = whenAwakeFor(time, () => reject(typeof late === 'string' ? new Error(late) : late()))
  })
  return Promise.race([work, limit]).finally(() => stop())
}
