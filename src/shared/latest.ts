/**
 * Writes whose only point is that the newest state gets there: calls made while one runs share the next.
 * Each call resolves when everything changed before it is written. `delay` is how many milliseconds a write waits for
 * more to come.
 */
export function latest(write: () => Promise<void>, delay?: number): () => Promise<void> {
  let running: Promise<void> = Promise.resolve()
  let next: Promise<void> | undefined
  return () => {
    next ??= running
      .catch(() => {}) // its own callers have heard of that failure
      .then(() => delay && new Promise(resolve => setTimeout(resolve, delay)))
      .then(() => {
        next = undefined
        return (running = write())
      })
    return next
  }
}
