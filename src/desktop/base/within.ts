import { whenAwakeFor } from './awake.ts'

/** Waits for work at most so many milliseconds; the work itself goes on. */
export async function within<T>(time: number, work: Promise<T>, late: () => Error): Promise<T> {
  let stop = () => {}
  const limit = new Promise<never>((_, reject) => {
    stop = whenAwakeFor(time, () => reject(late()))
  })
  return Promise.race([work, limit]).finally(() => stop())
}
