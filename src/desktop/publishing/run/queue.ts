import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { unsupportedSettings } from '../../../shared/publishing/extra-settings.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { isFinished, statusRule } from '../../../shared/publishing/status.ts'
import { allEnded } from '../../base/all-ended.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import { hasSentPublication } from '../../platforms/engine/evidence.ts'
import { type HandSign, postedByHand } from '../../platforms/engine/manual-publication.ts'
import { personOf, strangerIssue } from '../../platforms/engine/person.ts'
import type { SeenIdentity } from '../../platforms/engine/publish-run.ts'
import { invalidatePublishReview } from '../../platforms/engine/review.ts'
import { unconfirmed } from '../../platforms/engine/send-once.ts'
import { isForUser } from '../../platforms/engine/user-words.ts'
import { DeliveryWindows } from './delivery-windows.ts'
import type { PublishHost } from './host.ts'
import { Run } from './run.ts'
import { whoIsAt } from './who-is-at.ts'

/** Publications under way at once, of all accounts together. What the user continues doesn't wait for them. */
const AT_ONCE = 4
const RETRY = 5000

/** Starts deliveries in the order in which they were made, as soon as their account and the machine have room. */
export class PublishQueue {
  readonly windows: DeliveryWindows
  /** What is worked on at this moment. */
  readonly active = new Map<string, Run>()
  readonly #host: PublishHost
  readonly #rested: () => void
  #closed = false
  #waking = false

  /** `rested` is called whenever a delivery is no longer worked on, or has to wait. */
  constructor(host: PublishHost, rested: () => void = () => {}) {
    this.#host = host
    this.#rested = rested
    this.windows = new DeliveryWindows(
      host,
      () => this.wake(),
      (...seen) => this.#showsPost(...seen),
    )
  }

  get closed(): boolean {
    return this.#closed
  }

  /** Somebody signed in, or wants to publish: work goes on. */
  open(): void {
    this.#closed = false
    this.wake()
  }

  /** Starts what may start, once the present step is over. */
  wake(): void {
    if (this.#waking || this.#closed) return
    this.#waking = true
    queueMicrotask(() => {
      this.#waking = false
      if (this.#closed) return
      const waiting = this.#host.records.deliveries().filter(({ status }) => status === 'queued')
      for (const delivery of waiting) {
        if (this.active.size >= AT_ONCE) break
        if (this.active.has(delivery.id) || !this.windows.mayRun(delivery)) continue
        try {
          this.#begin(delivery)
        } catch (error) {
          console.error(`发布任务 ${delivery.id} 暂未开始：${(error as Error).message}`) // it keeps waiting for its turn
        }
      }
      this.#rested() // whoever still waits may wait for a pause to be over
    })
  }

  /** The user, or a login that came back, lets a delivery go on. It waits for its turn in its account only. */
  async resume(id: string): Promise<void> {
    const { records } = this.#host
    const delivery = records.delivery(id)
    const { status } = delivery
    if (statusRule(status).sent) throw new Error('请先核对该发布记录，不能重复发送')
    if (status === 'canceled' || (status === 'login_required' && !(await this.#logIn(delivery)))) return
    const labels = unsupportedLabels(delivery)
    if (labels) throw new Error(`请先清除不支持的旧设置：${labels}`)
    if (this.#closed || this.active.has(id)) return
    if (this.windows.mayRun(records.delivery(id))) return this.#begin(delivery)
    records.update(id, { status: 'queued', message: '等待此账号上一条发布处理完成' })
    this.wake()
  }

  /** True when the account is logged in again. Where the user can do that is opened otherwise. */
  async #logIn(delivery: Delivery): Promise<boolean> {
    if (await this.loginIsBack(delivery, '账号已恢复，正在继续准备', { asked: true })) return true
    if (!this.windows.windowOf(delivery)) await this.openLogin(delivery)
    return false
  }

  /** Shows the user where the account of a waiting delivery logs in. */
  async openLogin(delivery: Delivery): Promise<void> {
    const { login } = this.#host.accounts.addresses(delivery.accountId)
    await this.windows.open(delivery, login, { show: true, toLook: true })
    this.#rested()
  }

  /**
   * Looks into a waiting delivery's window; a login that is there again lets it go on. No window outlives a restart: then
   * the account tells, and the page for posts makes sure who is there.
   */
  async loginIsBack(delivery: Delivery, message: string, { asked = false } = {}): Promise<boolean> {
    const { accounts, records } = this.#host
    const { accountId, refusedLogin } = delivery
    const window = this.windows.windowOf(delivery)
    if (!window) {
      if (accounts.account(accountId).loginStatus !== 'logged_in') return false
      records.update(delivery.id, { status: 'queued', refusedLogin: undefined, message })
      return true
    }
    const identity = await this.#whoIsBack(accountId, window)
    if (this.windows.windowOf(delivery) !== window) return false
    if (records.delivery(delivery.id).status !== 'login_required') return false
    if (!identity?.loggedIn) {
      if (refusedLogin) records.update(delivery.id, { refusedLogin: undefined })
      return false
    }
    const person = personOf(delivery, accounts.account(accountId))
    // Whoever was refused by their id is not asked again.
    if (person.id && refusedLogin === identity.name && !asked) return false
    const stranger = strangerIssue(person, identity)
    // With another name it can still be them: the page for posts tells their id.
    if (stranger && (!person.id || identity.platformUserId)) {
      if (delivery.message !== stranger) records.update(delivery.id, { message: stranger })
      return false
    }
    if (!stranger) accounts.remember(accountId, identity)
    const uploaded = delivery.uploadSession === window.id && delivery.uploadWorkId === delivery.workId
    records.update(delivery.id, { status: uploaded ? 'review' : 'queued', message })
    return true
  }

  /** A page that shows a login knows nothing of one that was made elsewhere: it is loaded anew, once. */
  async #whoIsBack(accountId: string, window: PlatformWindow): Promise<SeenIdentity | undefined> {
    const { accounts } = this.#host
    const identity = await accounts.inspect(accountId, window)
    const { loggedIn, verificationRequired, issue } = identity
    if (loggedIn || verificationRequired || issue || accounts.account(accountId).loginStatus !== 'logged_in')
      return identity
    await window.navigate(accounts.addresses(accountId).home, { force: true })
    const now = await whoIsAt(this.#host, accountId, window)
    if (!now?.loggedIn) accounts.loginLost(accountId, { unconfirmed: !now?.loggedOut })
    return now
  }

  #begin(delivery: Delivery): void {
    this.windows.take(delivery)
    const run = new Run(delivery.id, this.#host, this.windows)
    this.active.set(delivery.id, run)
    this.#work(run)
      .then(
        () => this.#settle(run),
        error => this.#settle(run, error),
      )
      .finally(() => {
        if (this.active.get(run.id) !== run) return // the application has stopped meanwhile
        this.active.delete(run.id)
        this.windows.release(run.id)
        this.wake()
        this.#rested()
      })
  }

  async #work(run: Run): Promise<void> {
    await run.guard()
    const { delivery } = run
    const anew = invalidatePublishReview(delivery)
    if (anew) run.update(anew)
    const labels = unsupportedLabels(delivery)
    if (labels)
      return run.update({
        status: 'review',
        reviewReason: 'platform_settings',
        message: `请先清除不支持的旧设置：${labels}；配置已保留，尚未提交`,
      })
    const publisher = this.#host.publishers[delivery.platform]
    if (!publisher) throw new Error('该平台发布尚未开放')
    await publisher.publish(run)
  }

  /**
   * Nobody works on the delivery any more, so it must not look as if. What may have been sent becomes "unknown", never
   * something that would be sent again. That has to reach the disk, however long the disk is full.
   */
  async #settle(run: Run, error?: Error): Promise<void> {
    const said = isForUser(error?.message) ? error!.message : ''
    while (!run.stopped) {
      const { delivery } = run
      const isAtWork = ['preparing', 'uploading', 'submitting', 'verification_required'].includes(delivery.status)
      if (isFinished(delivery) || (!error && !isAtWork)) return
      const unsent = { status: 'review', message: said || '任务准备未完成，请检查后继续' } as const
      const reason = said && `（${said}）`
      const list = `请先检查${platformMetadata[delivery.platform].name}作品列表`
      // Whoever has written that it is unknown has said more of it.
      const isSaid = delivery.status === 'unknown'
      const sent = unconfirmed(delivery, isSaid ? delivery.message : `发布结果尚未确认，${list}${reason}`)
      try {
        return run.update(hasSentPublication(delivery) ? sent : unsent, error)
      } catch {
        await run.wait(RETRY)
      }
    }
  }

  /** Where somebody else has posted it, whoever works on it stops at once. That reaches the disk however long it is full. */
  async #showsPost(id: string, sign: HandSign, windowId: string): Promise<void> {
    const { records, clock } = this.#host
    while (!this.#closed) {
      const delivery = records.deliveries().find(one => one.id === id)
      const values = delivery && postedByHand(delivery, sign, windowId)
      if (!values) return
      this.active.get(id)?.stop()
      try {
        records.update(id, values)
        return this.#rested()
      } catch {
        await clock.wait(RETRY, new AbortController().signal)
      }
    }
  }

  /** All of them or none. Only then their windows close, which would let others of them begin. */
  async cancel(ids: string[]): Promise<void> {
    const deliveries = ids.length ? this.#host.records.cancel(ids) : []
    for (const { id } of deliveries) this.active.get(id)?.stop()
    await Promise.allSettled(deliveries.map(delivery => this.windows.windowOf(delivery)?.close()))
    for (const { id } of deliveries) this.windows.release(id)
    this.wake()
  }

  async close(): Promise<void> {
    this.#closed = true
    for (const run of this.active.values()) run.stop()
    this.active.clear()
    const recorded = new Promise<void>(resolve => {
      this.#host.records.stopAll()
      resolve()
    })
    await allEnded([recorded, this.windows.closeAll()])
  }
}

const unsupportedLabels = ({ platform, draft }: Delivery): string =>
  unsupportedSettings(platform, draft.settings)
    .map(({ label }) => label)
    .join('、')
