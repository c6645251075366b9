import type { AccountBarrier, Delivery, PublishLease } from '../../../shared/publishing/delivery.ts'
import { isFinished } from '../../../shared/publishing/status.ts'
import { allEnded } from '../../base/all-ended.ts'
import { turns } from '../../base/turns.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { HandSign } from '../../platforms/engine/manual-publication.ts'
import { watchForPosts } from './by-hand.ts'
import type { PublishHost } from './host.ts'
import { type AccountWork, isStopped, mayLook, mayRun } from './places.ts'

const PAUSE = 60_000

interface Place {
  lease: PublishLease
  window?: PlatformWindow
  /** The window is still that of the same person, account and login. */
  valid?: () => boolean
}

type Account = Pick<Delivery, 'owner' | 'platform' | 'accountId'>

const sameAccount = (one: Account) => (other: Account) =>
  one.accountId === other.accountId && one.owner === other.owner && one.platform === other.platform

/**
 * The places that deliveries hold in their accounts, each with a window of its own. Everything done in such a window
 * passes here, and is refused once the window, the login or the delivery's content is another one.
 */
export class DeliveryWindows {
  /** Steps that build and send, one at a time for an account. */
  readonly critical = turns<string>()
  readonly #host: Pick<PublishHost, 'records' | 'accounts'>
  readonly #places = new Map<string, Place>()
  readonly #pauses = new Map<string, AccountBarrier>() // by account
  readonly #changed: () => void
  readonly #posted: (id: string, sign: HandSign, windowId: string) => void
  #epoch = 0

  /**
   * `changed` is called when somebody else may have a window's place, or when an account has to wait from now on; `posted`
   * when a delivery's window shows a post, whoever made it.
   */
  constructor(
    host: Pick<PublishHost, 'records' | 'accounts'>,
    changed: () => void,
    posted: (id: string, sign: HandSign, windowId: string) => void = () => {},
  ) {
    this.#host = host
    this.#changed = changed
    this.#posted = posted
  }

  mayRun(delivery: Delivery): boolean {
    return this.#may(mayRun, delivery)
  }

  mayLook(delivery: Delivery): boolean {
    return this.#may(mayLook, delivery)
  }

  #may(rule: typeof mayRun, delivery: Delivery): boolean {
    const work = this.#work(delivery)
    const record = work.deliveries.find(({ id }) => id === delivery.id)
    return record !== undefined && rule(work, record)
  }

  isStopped(account: Account): boolean {
    return isStopped(this.#work(account))
  }

  #work(account: Account): AccountWork {
    const deliveries = this.#host.records.deliveries().filter(sameAccount(account))
    return {
      deliveries,
      hasWindow: ({ id }) => this.#places.get(id)?.window?.closed === false,
      hasBegun: ({ id }) => this.#places.has(id),
      paused: this.pauses().some(sameAccount(account)),
    }
  }

  /** A place among the two of the account. One that only has to be looked at may have it while the account waits. */
  take(delivery: Delivery, { toLook = false } = {}): PublishLease {
    const { id, owner, platform, accountId } = delivery
    const known = this.#places.get(id)
    if (known) return known.lease
    // Some came to their end without a window: the user said what became of them.
    for (const one of [...this.#places.keys()]) this.release(one)
    if (!this.mayRun(delivery) && !(toLook && this.mayLook(delivery)))
      throw new Error('此账号的发布窗口正在使用或等待验证，请先处理待办任务')
    const taken = [...this.#places.values()].filter(({ lease }) => sameAccount(delivery)(lease))
    const slotId = ([0, 1] as const).find(slot => !taken.some(({ lease }) => lease.slotId === slot))
    if (slotId === undefined) throw new Error('此账号的两个发布窗口均在使用')
    const epoch = ++this.#epoch
    const lease = { owner, platform, accountId, deliveryId: id, slotId, epoch, windowSession: '', webContentsId: null }
    this.#places.set(id, { lease })
    return lease
  }

  lease(delivery: Delivery): PublishLease | undefined {
    return this.#places.get(delivery.id)?.lease
  }

  /** The delivery's window while everything about it is as it was when it was opened. */
  windowOf({ id }: Pick<Delivery, 'id'>): PlatformWindow | undefined {
    const { window, valid } = this.#places.get(id) ?? {}
    return window && !window.closed && valid!() ? window : undefined
  }

  /** The delivery's own window: the one that it has, else a new one on its way to the address. */
  async open(delivery: Delivery, url: string, { show = false, toLook = false } = {}): Promise<PlatformWindow> {
    const own = this.windowOf(delivery)
    if (own) {
      if (show) await own.show()
      return own
    }
    this.take(delivery, { toLook })
    if (this.#places.get(delivery.id)?.window?.closed === false)
      throw new Error('本条作品已有独立发布窗口，不能替换正在使用的会话')
    const { accounts, records } = this.#host
    const valid = this.#sameLogin(delivery)
    const window = await accounts.openWindow(delivery.accountId, url, { show, purpose: 'publishing' })
    const place = this.#places.get(delivery.id)
    if (!place || place.window?.closed === false || !valid()) {
      await window.close()
      throw new Error('本条发布窗口或内容已变化，请重新核对任务')
    }
    const platformUid = accounts.account(delivery.accountId).platformUserId ?? ''
    place.lease = { ...place.lease, epoch: ++this.#epoch, windowSession: window.id, platformUid }
    place.window = window
    place.valid = valid
    window.guard = this.#guard(delivery.id, window)
    window.once('closed', () => this.#leave(delivery.id, window))
    const { posted } = accounts.addresses(delivery.accountId)
    watchForPosts(window, posted, sign => this.#posted(delivery.id, sign, window.id))
    records.update(delivery.id, { publishLease: place.lease })
    // Unheard until the user wants to hear it, and a window that is closed by hand works on unseen.
    await Promise.all([window.sound(false), window.hold(true)])
    return window
  }

  #sameLogin({ accountId, platform }: Delivery): () => boolean {
    const { accounts } = this.#host
    const sameSession = accounts.sameSession()
    const uid = accounts.account(accountId).platformUserId
    return () => {
      if (!sameSession()) return false
      try {
        const account = accounts.account(accountId)
        const isSame = !uid || !account.platformUserId || account.platformUserId === uid // forgotten is no other
        return account.platform === platform && isSame
      } catch {
        return false // removed
      }
    }
  }

  /** A test that holds while the delivery, its window and what it publishes stay the same. */
  same(delivery: Delivery, window = this.windowOf(delivery)): () => boolean {
    const { records } = this.#host
    const content = () => {
      const { workId, draft, source } = records.delivery(delivery.id)
      return JSON.stringify([workId, draft, source])
    }
    const before = content()
    return () => {
      if (!window || this.windowOf(delivery) !== window) return false
      const { status } = records.delivery(delivery.id)
      return status !== 'canceled' && status !== 'interrupted' && content() === before
    }
  }

  #guard(id: string, window: PlatformWindow): NonNullable<PlatformWindow['guard']> {
    const changed = () => new Error('本条发布窗口或内容已变化，请重新核对任务')
    return async (work, readOnly) => {
      if (this.windowOf({ id }) !== window) throw changed()
      const delivery = this.#host.records.delivery(id)
      const same = this.same(delivery, window)
      if (!same()) throw changed()
      if (!readOnly && this.isStopped(delivery))
        throw new Error('此账号需要完成登录、安全验证或等待限流恢复，已暂停后续操作')
      const result = await work()
      if (!same()) throw changed()
      return result
    }
  }

  #leave(id: string, window: PlatformWindow): void {
    const place = this.#places.get(id)
    if (place?.window === window) {
      place.window = undefined
      this.release(id)
    }
    this.#changed()
  }

  /** Frees the place of a delivery that has come to its end and has no window any more. */
  release(id: string): void {
    const { records } = this.#host
    const delivery = records.deliveries().find(one => one.id === id)
    if ((!delivery || isFinished(delivery)) && !this.#places.get(id)?.window) this.#places.delete(id)
  }

  /** Every delivery with an open window. */
  ids(): string[] {
    return [...this.#places].filter(([, { window }]) => window && !window.closed).map(([id]) => id)
  }

  /** Gives back every place and closes every window; those that stay open are an error. */
  async closeAll(): Promise<void> {
    const windows = [...this.#places.values()].flatMap(({ window }) => window ?? [])
    this.#places.clear()
    this.#pauses.clear()
    await allEnded(windows.map(window => window.close()))
  }

  /** The accounts that a platform asked to wait. One of their deliveries keeps it through a restart. */
  pauses(): AccountBarrier[] {
    const known = new Map(this.#pauses)
    for (const { publishAccountBarrier: kept } of this.#host.records.deliveries())
      if (kept?.reason === 'rate_limited' && Number.isFinite(kept.retryAt) && !known.has(kept.accountId))
        known.set(kept.accountId, kept)
    return [...known.values()]
  }

  pause(account: Account, windowSession = ''): void {
    const known = this.pauses().find(sameAccount(account))
    if (known?.windowSession === windowSession) return
    const { owner, platform, accountId } = account
    const blockedAt = Date.now()
    const retryAt = blockedAt + PAUSE
    this.#keep({ owner, platform, accountId, reason: 'rate_limited', windowSession, blockedAt, retryAt })
    this.#changed()
  }

  /** Another window looks whether the pause is over. */
  movePause(pause: AccountBarrier, windowSession: string): void {
    this.#keep({ ...pause, windowSession, previousWindowSession: pause.windowSession })
  }

  liftPause(pause: AccountBarrier): void {
    this.#pauses.delete(pause.accountId)
    this.#write(pause, null)
  }

  #keep(pause: AccountBarrier): void {
    this.#pauses.set(pause.accountId, pause)
    this.#write(pause, pause)
  }

  #write(account: Account, publishAccountBarrier: AccountBarrier | null): void {
    const { records } = this.#host
    const deliveries = records.deliveries().filter(sameAccount(account))
    const keeper = deliveries.find(one => one.publishAccountBarrier) ?? deliveries.find(one => !isFinished(one))
    // With its own status the record takes it even when it was cancelled.
    if (keeper) records.update(keeper.id, { status: keeper.status, publishAccountBarrier })
  }
}
