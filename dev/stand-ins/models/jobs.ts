import { setTimeout } from 'node:timers/promises'
import { hash } from '../../../src/desktop/base/digest.ts'
import { jsonReply, type ModelReply } from './family.ts'
import { meets } from './faults.ts'
import { keep, recollect } from './memory.ts'

/** A finished piece of work: its bytes and what the service tells of them. */
export interface Product {
  content: Buffer
  facts?: Record<string, unknown>
}

const JUNK: Product = { content: Buffer.from('<html>Bad gateway</html>') }

export type Work = (progress: (done: number, total: number) => void) => Promise<Product>

/** What a job's asker is told. */
export interface JobStatus {
  status: 'queued' | 'running' | 'succeeded' | 'failed' | 'interrupted'
  stage?: string
  message?: string
  processed_frames?: number
  total_frames?: number
  download_available?: boolean
  result?: { bytes: number; sha256: string; [fact: string]: unknown }
}

/** A service that works on a few jobs at a time while the others wait. What an order can be kept of outlives its process. */
export class Jobs<Order> {
  readonly #open = new Map<string, JobStatus>()
  readonly #made = new Map<string, Buffer>()
  readonly #waiting: string[] = []
  readonly #atOnce: number
  readonly #work: (order: Order, id: string) => Work
  #busy = 0

  constructor(atOnce: number, work: (order: Order, id: string) => Work) {
    this.#atOnce = atOnce
    this.#work = work
  }

  /** Takes a job once, however often it is sent. */
  accept(id: string, order: Order): ModelReply {
    if (!this.status(id)) {
      keep(`${id}.job.json`, JSON.stringify({ status: 'interrupted', order }))
      this.#begin(id, order)
    }
    return meets('lostAnswer') ? jsonReply({ message: '连接中断' }, 502) : jsonReply({ task_id: id })
  }

  #begin(id: string, order: Order): void {
    this.#open.set(id, { status: 'queued' })
    this.#waiting.push(id)
    void this.#run(id, this.#work(order, id))
  }

  async #run(id: string, work: Work): Promise<void> {
    while (this.#busy >= this.#atOnce || this.#waiting[0] !== id) await setTimeout(20)
    this.#waiting.shift()
    this.#busy++
    const begun = performance.now()
    const job: JobStatus = { status: 'running', stage: 'preparing' }
    this.#open.set(id, job)
    const progress = (done: number, total: number) =>
      Object.assign(job, { stage: 'inference', processed_frames: done, total_frames: total })
    try {
      if (meets('neverEnds')) return
      if (meets('fails')) throw new Error('模型没有完成这项工作')
      const { content, facts } = meets('makesJunk') ? JUNK : await work(progress)
      this.#made.set(id, content)
      keep(`${id}.made`, content)
      const generation_seconds = Math.round(performance.now() - begun) / 1000
      const result = { bytes: content.length, sha256: hash(content), generation_seconds, ...facts }
      if (meets('wrongDigest')) result.sha256 = hash('')
      this.#end(id, { status: 'succeeded', stage: 'complete', download_available: true, result })
    } catch (error) {
      console.error(error)
      this.#end(id, { status: 'failed', message: (error as Error).message })
    } finally {
      this.#busy--
    }
  }

  #end(id: string, status: JobStatus): void {
    this.#open.set(id, status)
    keep(`${id}.job.json`, JSON.stringify(status))
  }

  status(id: string): (JobStatus & { queue_position?: number }) | undefined {
    const job = this.#open.get(id)
    if (job) return job.status === 'queued' ? { ...job, queue_position: this.#waiting.indexOf(id) } : job
    const { order, ...kept } = JSON.parse(recollect(`${id}.job.json`)?.toString() ?? '{}')
    if (!order) return kept.status && kept
    this.#begin(id, order) // the last process ended before it was done
    return this.status(id)
  }

  made(id: string): Buffer | undefined {
    const content = this.#made.get(id) ?? recollect(`${id}.made`)
    return content && meets('cutDownload') ? content.subarray(0, content.length / 2) : content
  }

  /** Answers the address of a job, or of its result when more follows. */
  answer(path: string): ModelReply {
    const [id = '', part] = path.split('/')
    if (!part) {
      const status = this.status(id)
      return status ? jsonReply(status) : jsonReply({ message: '任务不存在' }, 404)
    }
    const content = this.made(id)
    return content ? { status: 200, body: content } : jsonReply({ message: '成品不存在' }, 404)
  }
}

/** The fields and files of a form. */
export async function readForm(contentType: string, body: Buffer) {
  const form = await new Response(new Uint8Array(body), { headers: { 'content-type': contentType } }).formData()
  return {
    field: (name: string) => {
      const value = form.get(name)
      return typeof value === 'string' ? value : undefined
    },
    async file(name: string): Promise<Buffer | undefined> {
      const value = form.get(name)
      return value instanceof Blob ? Buffer.from(await value.arrayBuffer()) : undefined
    },
  }
}
