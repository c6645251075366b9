const canceled = () => new Error('预览已取消')

/** Fails once the signal fires; the work itself goes on. */
function unlessCanceled<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const leave = () => reject(canceled())
    if (signal.aborted) leave()
    signal.addEventListener('abort', leave, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave))
  })
}

export function assertWanted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw canceled()
}

interface Job<T> {
  result: Promise<T>
  stop: AbortController
  waiting: number
}

/** One piece of work for everybody who asks for the same thing. It stops when the last of them has gone. */
export class SharedJobs<T> {
  private readonly running = new Map<string, Job<T>>()

  get size(): number {
    return this.running.size
  }

  async ask(key: string, signal: AbortSignal | undefined, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    for (let old = this.running.get(key); old?.stop.signal.aborted; old = this.running.get(key))
      await old.result.catch(() => {}) // it still holds the files
    assertWanted(signal)
    const job = this.running.get(key) ?? this.start(key, work)
    job.waiting++
    try {
      return await unlessCanceled(job.result, signal)
    } finally {
      if (!--job.waiting) job.stop.abort()
    }
  }

  private start(key: string, work: (signal: AbortSignal) => Promise<T>): Job<T> {
    const stop = new AbortController()
    const result = work(stop.signal).finally(() => this.running.delete(key))
    result.catch(() => {}) // everybody may have gone
    const job = { result, stop, waiting: 0 }
    this.running.set(key, job)
    return job
  }
}

/** Lets a few in at a time, in the order in which they came. */
export class Lane {
  private free: number
  private readonly line: (() => void)[] = []

  constructor(places = 2) {
    this.free = places
  }

  async run<T>(signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    assertWanted(signal)
    if (this.free > 0) this.free--
    else await this.queue(signal)
    try {
      return await work()
    } finally {
      const next = this.line.shift()
      if (next) next()
      else this.free++
    }
  }

  private async queue(signal: AbortSignal): Promise<void> {
    let enter = () => {}
    const turn = new Promise<void>(resolve => (enter = resolve))
    this.line.push(enter)
    try {
      await unlessCanceled(turn, signal)
    } catch (error) {
      const place = this.line.indexOf(enter)
      if (place >= 0) this.line.splice(place, 1)
      throw error
    }
  }
}
