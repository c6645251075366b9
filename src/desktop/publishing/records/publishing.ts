import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PublishDraft } from '../../../shared/publishing/draft.ts'
import type { GenerationView, PublishingRecords } from '../../../shared/publishing/snapshot.ts'
import { isNativeReviewPrepared } from '../../platforms/engine/review.ts'
import type { OwnerProvider, Store } from '../../works/database/store.ts'
import { RowFile } from './row-file.ts'
import { DAMAGED, type PublishingState, parts, readState, stopped, WINDOW_IS_CLOSED } from './state.ts'
import { findWork, projectOf, type Work } from './works.ts'

export interface RecordSources {
  works: Store
  /** The key of the signed-in person, or nothing. */
  owner: OwnerProvider
  /** An account of that person on a platform; fails for any other. */
  account(id: string): PlatformAccount
}

/**
 * The one home of drafts, deliveries and written words. Everything is on disk when a call returns, and everybody sees
 * only what is theirs. Says "changed" after each delivery that changed.
 */
export class Publishing extends EventEmitter<{ changed: [Delivery] }> {
  readonly folder: string
  readonly sources: RecordSources
  /** New covers that nothing stored names yet, each with its owner. */
  readonly pendingCovers = new Map<string, string>()
  readonly #file: RowFile<PublishingState>
  /** Of each list the rows of somebody: there is another list whenever rows come or go. */
  readonly #own = new WeakMap<object, { owner: string; rows: object[] }>()

  constructor(folder: string, sources: RecordSources) {
    super()
    this.folder = folder
    this.sources = sources
    mkdirSync(join(folder, 'covers'), { recursive: true, mode: 0o700 })
    const read = (stored: unknown) => readState(stored, id => projectOf(sources.works, id))
    this.#file = new RowFile(join(folder, 'publishing.json'), { parts, read, damaged: DAMAGED })
  }

  get state(): Readonly<PublishingState> {
    return this.#file.state
  }

  /** Changes the named rows in place, or puts other lists into the state; all of it is on disk then, or nothing. */
  change<Result>(rows: object[], work: (state: PublishingState) => Result): Result {
    return this.#file.change(rows, work)
  }

  close(): void {
    this.#file.close()
  }

  owner(): string {
    const owner = this.sources.owner()
    if (!owner) throw new Error('请先登录岚音口播账号')
    return owner
  }

  /** The rows of the signed-in person, as they stand in memory; the list itself is for reading. */
  own<List extends keyof PublishingState>(list: List): PublishingState[List][number][] {
    const owner = this.sources.owner()
    if (!owner) return []
    const all = this.state[list]
    let known = this.#own.get(all)
    if (known?.owner !== owner) {
      known = { owner, rows: all.filter(row => row.owner === owner) }
      this.#own.set(all, known)
    }
    return known.rows as PublishingState[List][number][]
  }

  deliveries(): Delivery[] {
    return this.own('deliveries')
  }

  /** The live record: what others change in it shows at once. */
  delivery(id: string): Delivery {
    const owner = this.owner()
    const delivery = this.state.deliveries.findLast(one => one.id === id && one.owner === owner)
    if (!delivery) throw new Error('发布记录不存在')
    return delivery
  }

  draft(workId: string): PublishDraft | undefined {
    return this.own('drafts').find(draft => draft.workId === workId)
  }

  work(id: string): Work {
    return findWork(this.sources.works, this.sources.owner() ?? undefined, id)
  }

  /** Merges values into a delivery; `undefined` takes one out. What the user has cancelled stays as it is. */
  update(id: string, values: Partial<Delivery>): Delivery {
    const delivery = this.delivery(id)
    if (delivery.status === 'canceled' && values.status !== 'canceled') return delivery
    this.change([delivery], () => {
      merge(delivery, { ...values, updatedAt: Date.now() })
      merge(delivery, milestone(delivery))
    })
    this.emit('changed', delivery)
    return delivery
  }

  /** The application ends, or another person signs in: what was on its way says so, in one write. */
  stopAll(): void {
    const open = this.deliveries().filter(stopped)
    if (!open.length) return
    this.change(open, () => {
      for (const delivery of open) merge(delivery, { message: WINDOW_IS_CLOSED, ...stopped(delivery) })
    })
  }

  /** The number of the last change. */
  get changes(): number {
    return this.#file.changes
  }

  /** What the screens read: everything, what belongs to one project, or what is new after some change. */
  list(projectId?: string, after = 0): PublishingRecords {
    const rows = <Row extends { owner: string; workId: string; projectId?: string }>(all: Row[]) =>
      all
        .filter(row => !after || this.#file.changedAfter(after, row))
        .filter(row => projectId === undefined || (projectId && this.#projectOf(row) === projectId))
        .map(({ owner: _, ...row }) => row)
    const generations = rows(this.own('generationRequests')).map(({ fingerprint: _, ...row }): GenerationView => row)
    return {
      drafts: rows(this.own('drafts')),
      deliveries: rows(this.own('deliveries')) as PublishingRecords['deliveries'],
      ...(generations.length && { generations }),
    }
  }

  #projectOf({ projectId, workId }: { projectId?: string; workId: string }): string {
    return projectId || projectOf(this.sources.works, workId).projectId
  }
}

export function merge<Row extends object>(row: Row, values: Partial<Row>): void {
  for (const [key, value] of Object.entries(values))
    if (value === undefined) delete row[key as keyof Row]
    else row[key as keyof Row] = value as Row[keyof Row]
}

/** Credits are due from here on, whatever comes after. */
function milestone(delivery: Delivery): Partial<Delivery> {
  const { billing, billingMilestone, status, reviewBeforePublish, reviewAfterAttempt } = delivery
  if (billing?.version !== 1) return {}
  if (status === 'published') return { billingMilestone: 'published' }
  const wasOrdered = reviewBeforePublish && !reviewAfterAttempt
  const prepared = wasOrdered && status === 'review' && isNativeReviewPrepared(delivery)
  return prepared && !billingMilestone ? { billingMilestone: 'prepared_for_review' } : {}
}
