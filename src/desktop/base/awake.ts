// A machine that sleeps does no work, but on Windows its clocks go on: a film in the making would be ended, and a paid job
// given up, because the lid was closed for half an hour. Limits count only the time in which the machine was awake.

const STEP = 1_000 // milliseconds; a step that takes longer was slept through

/** Calls back when the machine has been awake for so many milliseconds; answers how to call that off. */
export function whenAwakeFor(time: number, done: () => void, keepsProcess = true): () => void {
  let left = time
  let timer: NodeJS.Timeout
  const wait = () => {
    const step = Math.min(left, STEP)
    timer = setTimeout(() => {
      left -= step
      if (left > 0) wait()
      else done()
    }, step)
    if (!keepsProcess) timer.unref()
  }
  wait()
  return () => clearTimeout(timer)
}

/** The same as a signal, which ends what listens to it. */
export function awakeLimit(time: number): AbortSignal {
  const limit = new AbortController()
  whenAwakeFor(time, () => limit.abort(new DOMException('the time is over', 'TimeoutError')), false)
  return limit.signal
}
