interface PollOptions {
  every: number // ms between an answer and the next question
  slowest?: number // after failures the pause doubles up to this
  needed?: () => boolean
}

/** Asks again and again while the page is visible: never twice at once, and less often after failures. */
export function poll(ask: () => Promise<unknown>, { every, slowest = 60_000, needed = () => true }: PollOptions) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let pause = every
  let asking = false
  const stopped = new AbortController()

  const tick = async () => {
    if (asking || document.hidden || stopped.signal.aborted) return
    clearTimeout(timer)
    asking = true
    try {
      if (needed()) await ask()
      pause = every
    } catch {
      pause = Math.min(pause * 2, slowest)
    }
    asking = false
    if (!stopped.signal.aborted) timer = setTimeout(tick, pause)
  }
  timer = setTimeout(tick, every)
  document.addEventListener('visibilitychange', tick, { signal: stopped.signal })
  return () => {
    clearTimeout(timer)
    stopped.abort()
  }
}
