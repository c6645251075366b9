import { kesto } from '../../../host/adapter.ts'

/** The pictures that were made on the way to a cover: all but the one that is kept go again. */
export class MadeCovers {
  readonly #workId: string
  readonly #made = new Set<string>()
  #closed = false

  constructor(workId: string) {
    this.#workId = workId
  }

  /** Notes a new picture. One that comes when nobody waits for it any more is thrown away. */
  take(id: string): string {
    if (!id) throw new Error('封面处理结果未确认，请重试')
    this.#made.add(id)
    if (this.#closed) this.close()
    return id
  }

  keep(id: string): void {
    this.#made.delete(id)
  }

  close(): void {
    this.#closed = true
    for (const id of this.#made) kesto.discardPublishCover(this.#workId, id).catch(() => {}) // it may be in use after all
    this.#made.clear()
  }
}
