import { setTimeout as pause } from 'node:timers/promises'
import type { AccountCheckProgress } from '../../../shared/publishing/account.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { elapsed } from '../../base/elapsed.ts'
import { type AccountDeliveries, assertIdle, hasOpen } from './deliveries.ts'
import type { AccountHub } from './hub.ts'
import type { StoredAccount } from './store.ts'

const FIRST = 10_000
const MINUTE = 60_000
const AGAIN = 5 * MINUTE
const FRESH = 30 * MINUTE

interface Batch extends Required<Pick<AccountCheckProgress, 'total' | 'completed'>> {
  same(): boolean
  active: boolean
  cached: number
  skipped: number
}

/** Whether an account without a window should be looked at again. */
export function isDue(account: StoredAccount, now: number): boolean {
  const { loginStatus, checkedAt = 0, lastCheckAttemptAt = 0, fansUpdatedAt } = account
  if (elapsed(lastCheckAttemptAt, now) < AGAIN) return false
  const known = fansUpdatedAt === undefined ? lastCheckAttemptAt > 0 : elapsed(fansUpdatedAt, now) < FRESH
  return !(loginStatus === 'logged_in' && elapsed(checkedAt, now) < FRESH && known)
}

/** Looks from time to time, unseen, whether the accounts are still logged in; or at all of them when the user asks. */
export class AccountChecks {
  readonly #hub: AccountHub
  #stop = new AbortController()
  #batch?: Batch

  constructor(hub: AccountHub) {
    this.#hub = hub
  }

  async start(): Promise<void> {
    this.stop()
    const stop = new AbortController()
    this.#stop = stop
    const { signal } = stop
    for (let wait = FIRST; await pause(wait, true, { signal, ref: false }).catch(() => false); wait = MINUTE)
      await this.checkNext().catch(() => {}) // the next minute tries again
  }

  stop(): void {
    this.#stop.abort()
    this.#batch = undefined
  }

  /** One account at most: nobody notices, neither the user nor the platform. */
  async checkNext(now = Date.now()): Promise<void> {
    const { accounts, windows, watches, deliveries } = this.#hub
    if (this.#batch?.active || watches.all().some(({ mode }) => mode === 'check')) return
    const next = accounts.list().find(account => {
      const { id, loginStatus, lastCheckAttemptAt = 0 } = account
      if (watches.of(id) || hasOpen(deliveries.of(id))) return false
      if (loginStatus === 'not_logged_in' || loginStatus === 'logging_in') return false
      const window = windows.own(id)
      if (window) return window.purpose === 'backend' && elapsed(lastCheckAttemptAt, now) >= MINUTE
      return isDue(account, now)
    })
    if (next) await this.check(next.id)
  }

  /** Looks at an account in its own window, or in an unseen one that closes afterwards. */
  async check(id: string): Promise<void> {
    const { accounts, windows, watches, places, deliveries } = this.#hub
    const { platform } = accounts.enabled(id)
    // Only a check tells a delivery that waits for the login what the account is called now.
    assertIdle(deliveries.of(id), { toLogIn: true })
    if (watches.of(id)) return
    const { check } = places[platform]
    const window = await windows.openOwn(id, check, { show: false, purpose: 'check' })
    if (!watches.of(id)) watches.start(id, window, 'check')
  }

  get progress(): AccountCheckProgress {
    if (!this.#batch?.same()) return { active: false, total: 0, completed: 0 }
    const { active, total, completed, cached, skipped } = this.#batch
    return { active, total, completed, cached, skipped }
  }

  /** All accounts: the platforms side by side, the accounts of one platform one after the other. */
  checkAll(): AccountCheckProgress {
    const { accounts, windows, watches, deliveries } = this.#hub
    accounts.owner()
    if (this.#batch?.active && this.#batch.same()) return { ...this.progress, queued: this.#batch.total }
    const batch: Batch = { same: this.#hub.sameSession(), active: true, total: 0, completed: 0, cached: 0, skipped: 0 }
    const queues = new Map<PlatformId, string[]>()
    for (const account of accounts.list()) {
      const { id, platform } = account
      if (this.#isSeenLoggedIn(account)) {
        batch.total++
        batch.completed++
        batch.cached++
      } else if (watches.of(id) || windows.own(id) || isBusy(deliveries, id)) batch.skipped++
      else {
        batch.total++
        queues.set(platform, [...(queues.get(platform) ?? []), id])
      }
    }
    this.#batch = batch
    const all = [...queues].map(([platform, ids]) => this.#checkInTurn(batch, platform, ids))
    batch.active = all.length > 0
    Promise.all(all).finally(() => {
      batch.active = false
    })
    return { ...this.progress, queued: batch.total }
  }

  async #checkInTurn(batch: Batch, platform: PlatformId, ids: string[]): Promise<void> {
    const { windows, watches } = this.#hub
    const { signal } = this.#stop
    for (const id of ids) {
      // The user's own login there has the platform to itself.
      for (let busy = true; busy && batch.same(); ) {
        const [watch] = watches.all().filter(one => one.platform === platform)
        await watch?.over
        busy = watch !== undefined
      }
      if (!batch.same() || signal.aborted || this.#batch !== batch) return
      // One that can't be checked now is told by its own message, and the others go on.
      if (!windows.own(id)) await this.check(id).catch(() => {})
      await watches.of(id)?.over
      batch.completed++
    }
  }

  /** A page of the account is open, and it isn't the one for logging in. */
  #isSeenLoggedIn({ id, loginStatus, previousLoginStatus }: StoredAccount): boolean {
    const { accounts, windows, watches } = this.#hub
    const window = windows.own(id)
    const known = loginStatus === 'logged_in' || (loginStatus === 'checking' && previousLoginStatus === 'logged_in')
    if (!known || window?.purpose !== 'backend' || !windows.isTrusted(id, window.url)) return false
    if (/login|passport|verify|qrcode/i.test(new URL(window.url).pathname)) return false
    if (watches.of(id)?.mode === 'check') watches.stop(id)
    const now = Date.now()
    accounts.updateSession(id, {
      loginStatus: 'logged_in',
      previousLoginStatus: 'logged_in',
      checkedAt: now,
      lastCheckAttemptAt: now,
      loginMessage: '后台已打开，登录有效',
    })
    return true
  }
}

function isBusy(deliveries: AccountDeliveries, id: string): boolean {
  try {
    assertIdle(deliveries.of(id), { toLogIn: true })
    return false
  } catch {
    return true
  }
}
