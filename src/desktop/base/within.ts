/** Waits for work at most so many milliseconds; the work itself goes on. */
export async function within<T>(time: number, work: Promise<T>, late: () => Error): Promise<T> {
  let timer: NodeJS.Timeout
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(late()), time)
  })
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}
