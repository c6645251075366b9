import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { Worker } from 'node:worker_threads'
import { type AreaName, frames, type Pose, type PresenterId, type Ratio } from '../drawing/presenter.ts'

/** What one thread draws: a presenter in one size. */
export interface Subject {
  id: PresenterId
  ratio: Ratio
  width: number
}

export const heightOf = ({ ratio, width }: Subject) =>
  Math.round((frames[ratio].height * width) / frames[ratio].width / 2) * 2

/** Bundled beside us, or as it is written here: a worker reads TypeScript only when it is told how. */
const bundled = join(import.meta.dirname, 'painter-thread.js')
const program = existsSync(bundled)
  ? `import('${pathToFileURL(bundled)}')`
  : `import('${import.meta.resolve('tsx/esm/api')}')
      .then(({ register }) => register())
      .then(() => import('${new URL('./painter-thread.ts', import.meta.url)}'))`

/** A thread that draws poses. It takes two at a time: one waits while the other's frame is read. */
class Painter {
  readonly subject: string
  readonly #worker: Worker
  readonly #slots: Uint8Array[]
  #ready: Promise<unknown>

  constructor(subject: Subject) {
    this.subject = JSON.stringify(subject)
    const size = subject.width * heightOf(subject) * 1.5
    this.#slots = [0, 1].map(() => new Uint8Array(new SharedArrayBuffer(size)))
    this.#worker = new Worker(program, { eval: true, workerData: { ...subject, slots: this.#slots } })
    this.#worker.unref()
    this.#ready = once(this.#worker, 'message')
  }

  /** Areas of a pose in a frame as the encoder wants it; the next but one is written over it. */
  async draw(pose: Partial<Pose>, areas: AreaName[], turn: number): Promise<Uint8Array> {
    const slot = turn % 2
    const before = this.#ready
    this.#ready = before.then(() => {
      this.#worker.postMessage({ slot, pose, areas })
      return once(this.#worker, 'message')
    })
    await this.#ready
    return this.#slots[slot]!
  }

  end(): void {
    void this.#worker.terminate()
  }
}

const most = Math.max(1, Math.min(4, availableParallelism() - 2))

/** As many painters as draw faster than a film is encoded: each has to paint somebody for the first time. */
export const crewFor = ({ width }: Subject): number => (width > 300 ? most : 1)

// Painting somebody for the first time takes longer than many frames, so the last painters wait for more.
const idle: Painter[] = []

export function hire(subject: Subject, count: number): Painter[] {
  const wanted = JSON.stringify(subject)
  return Array.from({ length: count }, () => {
    const at = idle.findIndex(painter => painter.subject === wanted)
    return at < 0 ? new Painter(subject) : idle.splice(at, 1)[0]!
  })
}

export function release(painters: Painter[]): void {
  idle.unshift(...painters)
  for (const painter of idle.splice(most)) painter.end()
}

/** Lets painters paint somebody who will soon be filmed. */
export const expect = (subject: Subject) => release(hire(subject, crewFor(subject)))
