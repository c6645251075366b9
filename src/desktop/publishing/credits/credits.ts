import { randomUUID } from 'node:crypto'
import type { Delivery, DeliveryBilling } from '../../../shared/publishing/delivery.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import type { Account } from '../../account/account.ts'
import { turns } from '../../base/turns.ts'
import { commitBatch, planBatch } from '../records/batch.ts'
import type { Publishing } from '../records/publishing.ts'
import { RowFile, rowsOf } from '../records/row-file.ts'
import { intentOf, nextIntent } from './intent.ts'
import {
  checkedHold,
  contentHash,
  DAMAGED,
  type Hold,
  type Intent,
  isFinal,
  isQuote,
  isTold,
  jobOf,
  type Ledger,
  type LedgerBatch,
  type LedgerItem,
  ledgerFile,
  ledgerParts,
  type Quote,
  readLedger,
  type Scope,
} from './ledger.ts'

const SERVICE = '/api/client/vocaret/publishing'
const SOON = 15_000
const LATEST = 10 * 60_000
const REFUSALS = ['INSUFFICIENT_BALANCE', 'PRICE_CHANGED']

/** Whose credits a step is about; it stops when somebody else has signed in. */
interface Context extends Scope {
  assert(message: string): void
}

const coded = (message: string, code: string) => Object.assign(new Error(message), { code })
/** No answer has come at all: the account client tells why as the cause. */
const isUnreachable = (error: unknown) => (error as Error).cause !== undefined
const codeOf = (error: unknown) => (error as { code?: string }).code ?? ''

/**
 * Credits of publications: held before a delivery exists, due once it is published or stands ready for the user's look,
 * given back when it surely was not. Everything is in the ledger before the account server is told, and stays there
 * until the server has confirmed it.
 */
export class PublishCredits {
  readonly #publishing: Publishing
  readonly #account: Account
  readonly #file: RowFile<Ledger>
  readonly #inTurn = turns<'ledger'>()
  #flushing = false
  /** The disk was full: what the server has to hear is still to be read from the deliveries. */
  #isBehind = false
  #later?: NodeJS.Timeout
  #pause = SOON

  constructor(publishing: Publishing, account: Account) {
    this.#publishing = publishing
    this.#account = account
    this.#file = new RowFile(ledgerFile(publishing.folder), { parts: ledgerParts, read: readLedger, damaged: DAMAGED })
    publishing.on('changed', delivery => this.#observe(delivery))
  }

  close(): void {
    clearTimeout(this.#later)
    this.#file.close()
  }

  #scope(): Context {
    const owner = this.#publishing.owner()
    const { server, device, token, revision } = this.#account
    const assert = (message: string) => {
      if (this.#account.token !== token || this.#account.revision !== revision) throw new Error(message)
    }
    return { owner, server, device, mode: 'cloud', assert }
  }

  /** Whatever device wrote it: the one that this was may have been forgotten. */
  #owns(scope: Scope, { owner, server }: Scope): boolean {
    return scope.owner === owner && scope.server === server
  }

  #items(scope: Scope): LedgerItem[] {
    return rowsOf(this.#file.state.items).filter(item => this.#owns(scope, item))
  }

  #change(id: string, values: Partial<LedgerItem>): void {
    const item = this.#file.state.items[id]!
    this.#file.change([item], () => Object.assign(item, values))
  }

  async #ask(scope: Context, path: string, body?: object): Promise<unknown> {
    scope.assert('账号或运行模式已变化，发布计费已暂停')
    const answer = await this.#account.request(`${SERVICE}/${path}`, body)
    scope.assert('账号或运行模式已变化，发布计费结果等待原账号恢复')
    if (body) this.#account.refreshBalance().catch(() => {}) // only what is shown; the next one brings it too
    return answer
  }

  #apply(holds: Hold[], phase?: { batch: string; is: LedgerBatch['phase'] }): void {
    const { items, batches } = this.#file.state
    const batch = batches.find(({ id }) => id === phase?.batch)
    const changed = holds.map(({ delivery_id }) => items[delivery_id]!)
    this.#file.change(batch ? [...changed, batch] : changed, () => {
      for (const { delivery_id, unit_price, price_version, charge, status, attempt } of holds) {
        const item = items[delivery_id]!
        Object.assign(item, { quote: { unit_price, price_version }, charge, status, attempt, updatedAt: Date.now() })
        if (isTold(item)) item.desired = null
      }
      if (batch) batch.phase = phase!.is
    })
  }

  #setPhase(id: string, phase: LedgerBatch['phase']): void {
    this.#apply([], { batch: id, is: phase })
  }

  /** Plans the deliveries, holds the confirmed price for each of them, and only then writes them. */
  enqueueBatch(entries: unknown, { billingQuote, ...options }: Record<string, unknown>): Promise<Delivery[]> {
    return this.#inTurn('ledger', async () => {
      const { unitPrice: unit_price, priceVersion: price_version } = (billingQuote ?? {}) as Record<string, number>
      const quote = { unit_price, price_version } as Quote
      if (!isQuote(quote)) throw coded('发布价格尚未确认，请重新打开发布确认窗口', 'PUBLISH_QUOTE_REQUIRED')
      const plan = planBatch(this.#publishing, entries, options)
      const scope = this.#scope()
      await this.#recover(scope)
      const isOpen = ({ phase }: LedgerBatch) => ['prepared', 'unknown', 'reserved'].includes(phase)
      if (this.#file.state.batches.some(batch => this.#owns(scope, batch) && isOpen(batch)))
        throw new Error('上一笔发布积分仍在核对，请稍后重试')
      scope.assert('账号或模式已变化，请重新发布')

      const { owner, server, device, mode } = scope
      const whose = { owner, server, device, mode }
      const id = randomUUID()
      const ids = plan.jobs.map(job => job.id)
      const items = plan.jobs.map((job): [string, LedgerItem] => [
        job.id,
        { ...whose, quote, payload: jobOf(job), status: 'unknown', desired: null },
      ])
      this.#file.change([], ledger => {
        ledger.batches = [...ledger.batches, { id, ...whose, quote, ids, phase: 'prepared', createdAt: Date.now() }]
        ledger.items = { ...ledger.items, ...Object.fromEntries(items) }
      })
      await this.#reserve(scope, ids, quote, id)
      try {
        scope.assert('账号或模式已变化，请重新发布')
        const deliveries = commitBatch(this.#publishing, plan, { billing: this.#stamps(ids) })
        this.#try(() => this.#setPhase(id, 'committed')) // else the next recovery finds the deliveries
        return deliveries
      } catch (error) {
        await this.#recover(scope).catch(() => {}) // gives the credits back
        throw error
      }
    })
  }

  #stamps(ids: string[]): Map<string, DeliveryBilling> {
    const stamp = (id: string): DeliveryBilling => {
      const { mode, quote, payload } = this.#file.state.items[id]!
      const { unit_price: unitPrice, price_version: priceVersion } = quote
      return { version: 1, mode, unitPrice, priceVersion, contentHash: payload.content_hash }
    }
    return new Map(ids.map(id => [id, stamp(id)]))
  }

  /** Holds credits for all of them or none. Asked again, the server answers with the holds that there are. */
  async #reserve(scope: Context, ids: string[], quote: Quote, batch?: string): Promise<void> {
    const items = ids.map(id => this.#file.state.items[id]!)
    const { mode, device: device_id } = items[0]!
    try {
      const jobs = items.map(({ payload }) => payload)
      const answer = await this.#ask(scope, 'reserve-batch', { mode, device_id, quote, jobs })
      const { items: found } = (answer ?? {}) as { items?: Hold[] }
      if (!Array.isArray(found) || found.length !== ids.length) throw new Error('发布积分预占结果不完整')
      const holds = items.map(item => {
        const hold = found.find(one => one?.delivery_id === item.payload.delivery_id)
        return checkedHold(hold, item)
      })
      if (holds.some(({ status }) => status === 'released')) throw new Error('发布积分尚未预占，请重试')
      this.#apply(holds, batch ? { batch, is: 'reserved' } : undefined)
    } catch (error) {
      const phase = REFUSALS.includes(codeOf(error)) ? 'refused' : 'unknown'
      if (batch) this.#try(() => this.#setPhase(batch, phase))
      throw error
    }
  }

  /** What the server knows of a delivery; nothing when it has never heard of it. */
  async #query(scope: Context, id: string): Promise<Hold | undefined> {
    try {
      const answer = await this.#ask(scope, encodeURIComponent(id))
      const hold = checkedHold(answer, this.#file.state.items[id]!)
      this.#apply([hold])
      return hold
    } catch (error) {
      if ((error as { status?: number }).status === 404 && codeOf(error) === 'NOT_FOUND') return undefined
      throw error
    }
  }

  /** Refuses a delivery that has been sent, changed or isn't paid for. One whose credits were given back holds new ones. */
  guard(id: string): Promise<void> {
    return this.#inTurn('ledger', async () => {
      const scope = this.#scope()
      const delivery = this.#publishing.delivery(id)
      const { billing, status, verification, verifiedAt } = delivery
      if (billing?.version !== 1) return
      if (status === 'canceled' || statusRule(status).sent) throw new Error('当前发布任务不能再次执行，请先核对结果')
      const item = this.#file.state.items[id]
      const isSame =
        item &&
        this.#owns(scope, item) &&
        item.mode === billing.mode &&
        item.payload.content_hash === billing.contentHash &&
        contentHash(delivery, item.payload.review_before_publish) === billing.contentHash
      if (!isSame) throw new Error('发布计费记录未匹配，请恢复原账号核对')
      await this.#flush(scope, this.#items(scope))
      const hold = await this.#query(scope, id)
      if (!hold) throw new Error('发布积分记录尚未确认，请恢复核对后重试')
      if (hold.status === 'settled' && !delivery.billingMilestone) this.#leaveOpen(delivery)
      if (hold.status === 'released') {
        await this.#reserve(scope, [id], this.#file.state.items[id]!.quote)
        if (verification === 'user' && verifiedAt) this.#change(id, { resumedAfterVerificationAt: verifiedAt })
      }
      scope.assert('发布上下文已变化')
      if (this.#publishing.delivery(id).status === 'canceled') throw new Error('发布上下文已变化')
    })
  }

  /**
   * A record that knows of no payment while the server has it is older than what happened: it came back from a backup. Only
   * the platform knows whether the post is there.
   */
  #leaveOpen({ id, platform, reviewBeforePublish }: Delivery): never {
    const { name } = platformMetadata[platform]
    const message = `这条作品已经结算过发布积分，可能已发布到${name}，请查看${name}作品列表后确认结果；不会自动重发`
    const billingMilestone = reviewBeforePublish ? 'prepared_for_review' : 'published'
    this.#publishing.update(id, { status: 'unknown', billingMilestone, message })
    throw new Error(message)
  }

  #observe(delivery: Delivery): void {
    const item = this.#file.state.items[delivery.id]
    if (delivery.billing?.version !== 1 || !item) return
    const intent = intentOf(delivery, item)
    if (!intent || isTold(item, intent) || (intent.action === 'release' && item.status === 'released')) return
    if (!this.#try(() => this.#change(delivery.id, { desired: nextIntent(item, intent) }))) this.#isBehind = true
    if (this.#flushing) return
    this.#flushing = true
    setImmediate(() => {
      this.#flushing = false
      this.flush().catch(() => {}) // signed out: the ledger keeps it
    })
  }

  /** Tells the account server what it still has to hear. */
  flush(): Promise<void> {
    return this.#inTurn('ledger', async () => {
      const scope = this.#scope()
      const wasBehind = this.#isBehind
      this.#isBehind = false
      if (!wasBehind) await this.#flush(scope, this.#items(scope))
      else
        await this.#recover(scope).catch(() => {
          this.#isBehind = true
        })
      this.#tellLater(scope)
    })
  }

  /** What got no answer is told again, without anybody doing anything. */
  #tellLater(scope: Scope): void {
    clearTimeout(this.#later)
    const isLeft = this.#isBehind || this.#items(scope).some(item => item.desired && !isTold(item))
    this.#pause = isLeft ? Math.min(this.#pause * 2, LATEST) : SOON
    if (isLeft) this.#later = setTimeout(() => this.flush().catch(() => {}), this.#pause).unref()
  }

  async #flush(scope: Context, items: LedgerItem[]): Promise<void> {
    for (const { payload, desired } of items.filter(item => item.desired && !isTold(item))) {
      const { action, isRefund: _, ...why } = desired as Intent & { isRefund?: true }
      const { delivery_id } = payload
      try {
        const answer = await this.#ask(scope, action, { delivery_id, ...why })
        const hold = checkedHold(answer, this.#file.state.items[delivery_id]!)
        if (this.#file.state.items[delivery_id]!.desired?.action === action)
          this.#change(delivery_id, { desired: null })
        this.#apply([hold])
      } catch (error) {
        if (isUnreachable(error)) return // nor would the others be heard
      }
    }
  }

  /** Finishes what a crash, a lost answer or another sign-in has left half done. */
  recover(): Promise<{ pending: number }> {
    return this.#inTurn('ledger', async () => {
      const scope = this.#scope()
      await this.#recover(scope)
      this.#tellLater(scope)
      return { pending: this.#items(scope).filter(({ desired }) => desired).length }
    })
  }

  async #recover(scope: Context): Promise<void> {
    const deliveries = new Map(this.#publishing.deliveries().map(delivery => [delivery.id, delivery]))
    for (const batch of this.#file.state.batches.filter(one => this.#owns(scope, one))) {
      const isDone = batch.phase === 'committed' && batch.ids.every(id => this.#isOver(id))
      if (isDone || ['abandoned', 'refused'].includes(batch.phase)) continue
      if (batch.ids.some(id => deliveries.has(id))) this.#setPhase(batch.id, 'committed')
      else await this.#abandon(scope, batch)
    }
    let isReachable = true
    for (const delivery of deliveries.values()) {
      const item = this.#file.state.items[delivery.id]
      if (delivery.billing?.version !== 1 || !item || !this.#owns(scope, item) || isFinal(item)) continue
      if (item.status === 'released' && delivery.status === 'canceled') continue
      if (isReachable)
        await this.#query(scope, delivery.id).catch(error => {
          isReachable = !isUnreachable(error)
        })
      const known = this.#file.state.items[delivery.id]!
      this.#change(delivery.id, { desired: nextIntent(known, intentOf(delivery, known)) })
    }
    if (isReachable) await this.#flush(scope, this.#items(scope))
  }

  #isOver(id: string): boolean {
    const item = this.#file.state.items[id]
    return !item || isFinal(item) || item.status === 'released'
  }

  /** Gives back what was held for deliveries that were never written, or whose records are gone. */
  async #abandon(scope: Context, { id, ids, quote }: LedgerBatch): Promise<void> {
    try {
      const holds: (Hold | undefined)[] = []
      for (const one of ids) holds.push(await this.#query(scope, one))
      if (holds.includes(undefined)) await this.#reserve(scope, ids, quote)
      const items = () => ids.map(one => this.#file.state.items[one]!)
      const release = { action: 'release', reason: 'not_submitted' } as const
      for (const item of items())
        if (item.status === 'held') this.#change(item.payload.delivery_id, { desired: nextIntent(item, release) })
      await this.#flush(scope, items())
      if (items().every(({ status }) => status === 'released' || status === 'exempt')) this.#setPhase(id, 'abandoned')
    } catch (error) {
      this.#setPhase(id, REFUSALS.includes(codeOf(error)) ? 'refused' : 'unknown')
    }
  }

  /** False when the disk is full: what the ledger misses is found out again from the deliveries. */
  #try(write: () => void): boolean {
    try {
      write()
      return true
    } catch {
      return false
    }
  }
}
