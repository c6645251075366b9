import type { AccountBarrier, Delivery } from '../../../shared/publishing/delivery.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import { elapsed } from '../../base/elapsed.ts'
import { archiveConfirmed } from '../../platforms/engine/attempt-archive.ts'
import { hasSentPublication } from '../../platforms/engine/evidence.ts'
import { lookFirst } from '../../platforms/engine/review.ts'
import { Trail } from '../../platforms/engine/trail.ts'
import type { PublishHost } from './host.ts'
import type { PublishQueue } from './queue.ts'
import { closeWindow, Run } from './run.ts'
import { whoIsAt } from './who-is-at.ts'

const SOON = 5000
const LATEST = 60_000

/**
 * Goes on with what stopped half way: windows that didn't close, logins that came back, platforms that asked to wait,
 * posts that nobody has confirmed. It only reads and resumes; nothing that may have been sent is sent again.
 */
export class Recovery {
  readonly #host: PublishHost
  readonly #queue: PublishQueue
  /** The user said that they aren't on the platform: they are prepared again. */
  readonly #confirmed = new Set<string>()
  #round?: AbortController
  #delay = SOON

  constructor(host: PublishHost, queue: PublishQueue) {
    this.#host = host
    this.#queue = queue
  }

  /** Looks again after a while, if there is anything to look at. */
  schedule(): void {
    if (this.#round || this.#queue.closed || !this.#hasWork()) return
    const round = new AbortController()
    this.#round = round
    const { clock } = this.#host
    clock
      .wait(this.#delay, round.signal)
      .then(async () => {
        const changed = !round.signal.aborted && (await this.#look(round.signal))
        this.#delay = changed ? SOON : Math.min(this.#delay * 2, LATEST)
      })
      .finally(() => {
        if (this.#round !== round) return
        this.#round = undefined
        this.#queue.wake()
        this.schedule()
      })
  }

  stop(): void {
    this.#round?.abort()
    this.#round = undefined
    this.#confirmed.clear()
    this.#delay = SOON
  }

  #hasWork(): boolean {
    return (
      this.#confirmed.size > 0 ||
      this.#queue.windows.pauses().length > 0 ||
      this.#withWindow('published', 'unknown', 'login_required').length > 0
    )
  }

  #withWindow(...statuses: Delivery['status'][]): Delivery[] {
    const { records } = this.#host
    const deliveries = records.deliveries().filter(({ status }) => statuses.includes(status))
    return deliveries.filter(delivery => this.#queue.windows.windowOf(delivery) && !this.#queue.active.has(delivery.id))
  }

  /** One after the other, so that no two of them touch an account at once. True when anything has changed. */
  async #look(signal: AbortSignal): Promise<boolean> {
    const { windows, active } = this.#queue
    const { records } = this.#host
    const steps = [
      ...this.#withWindow('published').map(delivery => async () => {
        await closeWindow(this.#host, windows, delivery)
        return true
      }),
      ...[...this.#confirmed]
        .filter(id => !active.has(id))
        .map(id => async () => {
          await this.prepareAgain(id)
          return true
        }),
      ...windows
        .pauses()
        .filter(({ blockedAt, retryAt }) => elapsed(blockedAt) >= retryAt - blockedAt)
        .map(pause => () => this.#isPauseOver(pause)),
      ...this.#withWindow('login_required').map(({ id }) => async () => {
        const back = await this.#queue.loginIsBack(records.delivery(id), '账号已恢复，正在继续准备发布页面')
        if (back) await this.#queue.resume(id)
        return back
      }),
      ...this.#withWindow('unknown').map(
        ({ id }) =>
          async () =>
            (await this.check(id)).published,
      ),
    ]
    let changed = false
    for (const step of steps) {
      if (signal.aborted) return changed
      changed = (await step().catch(() => false)) || changed // the next look tries it again
    }
    return changed
  }

  /** Asks in the window that was told to wait; when that is gone, in an unseen one made for it. */
  async #isPauseOver(pause: AccountBarrier): Promise<boolean> {
    const { accounts, records } = this.#host
    const { windows } = this.#queue
    const { accountId, windowSession } = pause
    const owners = records.deliveries().filter(delivery => delivery.accountId === accountId)
    let window = owners.map(delivery => windows.windowOf(delivery)).find(one => one?.id === windowSession)
    const own = window
    if (!window) {
      window = await accounts.openWindow(accountId, accounts.addresses(accountId).home, {
        show: false,
        purpose: 'rate-check',
      })
      windows.movePause(pause, window.id)
    }
    try {
      const identity = await whoIsAt(this.#host, accountId, window, this.#round?.signal ?? AbortSignal.abort())
      if (!identity || identity.issue) return false
      // A login or a check that is wanted now is for the next delivery to meet, and for its user.
      windows.liftPause(pause)
      if (identity.loggedIn) accounts.remember(accountId, identity)
      return true
    } finally {
      if (!own) await window.close()
    }
  }

  /** Looks whether a post that nobody has confirmed is there after all. */
  async check(id: string): Promise<LateCheckResult> {
    const { records, publishers } = this.#host
    const { windows } = this.#queue
    const delivery = records.delivery(id)
    if (delivery.status === 'published') return { published: true }
    const publisher = publishers[delivery.platform]
    const window = windows.windowOf(delivery)
    if (delivery.status !== 'unknown' || !publisher || !(window || publisher.checksAlone))
      return { published: false, reason: 'manual' }
    const same = window ? windows.same(delivery, window) : () => true
    const run = new Run(id, this.#host, windows)
    const result = await publisher.check(run)
    const { status } = records.delivery(id)
    if (status === 'published') return result
    if (!result.published || status !== 'unknown' || !same()) return { ...result, published: false }
    const message = '平台迟到的发布回执已确认，公开展示以平台审核结果为准'
    records.update(id, { status: 'published', message })
    try {
      await closeWindow(this.#host, windows, delivery)
    } finally {
      this.#queue.wake()
    }
    return result
  }

  /**
   * The user said that the post isn't there. What was tried goes into the history, and the delivery is prepared once
   * more, up to the user's look at it: no second copy leaves without that. Without `starts` it waits for the user.
   */
  async prepareAgain(id: string, { starts = true } = {}): Promise<void> {
    const { records } = this.#host
    const { active, windows } = this.#queue
    const delivery = records.delivery(id)
    const { status, verification, verifiedAt } = delivery
    this.#confirmed.delete(id)
    if (status !== 'interrupted' || verification !== 'user' || !Number.isFinite(verifiedAt)) return
    if (active.has(id)) {
      this.#confirmed.add(id)
      return this.schedule()
    }
    try {
      const archived = archiveConfirmed(delivery)
      if (!archived) throw new Error('确认时间与本次发布请求不一致，请重新核对平台结果')
      await closeWindow(this.#host, windows, delivery)
      records.update(id, {
        ...archived,
        ...(!starts && { status }),
        ...lookFirst(delivery),
      })
      if (starts) await this.#queue.resume(id)
    } catch (error) {
      const now = records.delivery(id)
      const why = { diagnostics: new Trail().told(error), message: '已保留平台核对结果，请检查发布内容后继续准备' }
      // Still interrupted, its attempt stands where it was: the user's next "continue" takes it away.
      if (now.status === 'interrupted') records.update(id, why)
      else if (now.status !== 'canceled' && !hasSentPublication(now))
        records.update(id, { status: 'review', preparedForReview: false, ...why })
    } finally {
      this.#queue.wake()
      this.schedule()
    }
  }
}
