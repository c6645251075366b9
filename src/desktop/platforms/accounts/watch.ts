import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { AccountIdentity, LoginLook } from '../engine/platform.ts'
import { platforms } from '../platforms.ts'
import { type Decision, decide, signature, type WatchMode } from './decide.ts'
import type { AccountHub } from './hub.ts'
import { completeProfile } from './profile.ts'
import type { PlatformAccounts } from './store.ts'

const EVERY = 1500
const TEN_MINUTES = 600_000
const LIMITS: Record<WatchMode, number> = { login: TEN_MINUTES, check: 25_000 }
const SLOW_PAGE = 240_000

/** A window that is looked at until its account is logged in, or certainly not. */
export interface Watch {
  readonly id: string
  readonly mode: WatchMode
  readonly window: PlatformWindow
  readonly platform: PlatformId
  /** The same person is signed in, and nothing has ended or replaced it. */
  current(): boolean
  /** Closes its window once it has an answer. */
  closes: boolean
  /** What happens once in a watch at most. */
  readonly done: Set<'verification' | 'person' | 'rescue' | 'patience'>
  readonly over: Promise<unknown>
}

interface Running extends Watch {
  stop: AbortController
  began: number
  end: number
  /** Who was seen last, for platforms on which that has to be the same twice. */
  last: string
  said: string
  issue?: AccountIdentity['issue']
  memory: LoginLook['memory']
}

/** The watched logins and checks, one for an account. */
export class Watches {
  readonly #hub: AccountHub
  readonly #running = new Map<string, Running>()

  constructor(hub: AccountHub) {
    this.#hub = hub
  }

  of(id: string): Watch | undefined {
    return this.#running.get(id)
  }

  all(): Watch[] {
    return [...this.#running.values()]
  }

  /** Takes the place of the account's earlier watch. */
  start(id: string, window: PlatformWindow, mode: WatchMode): Watch {
    this.stop(id)
    const { accounts } = this.#hub
    const { platform, loginStatus, previousLoginStatus } = accounts.row(id)
    const stop = new AbortController()
    const same = this.#hub.sameSession()
    const now = Date.now()
    const watch: Running = {
      id,
      mode,
      window,
      platform,
      stop,
      closes: mode === 'login' || window.purpose === 'check',
      current: () => this.#running.get(id) === watch && !window.closed && same() && accounts.has(id),
      over: once(stop.signal, 'abort'),
      began: now,
      end: now + LIMITS[mode],
      done: new Set(),
      memory: {},
      last: '',
      said: '',
    }
    const passing = loginStatus === 'checking' || loginStatus === 'logging_in'
    accounts.updateSession(id, {
      loginStatus: mode === 'login' ? 'logging_in' : 'checking',
      previousLoginStatus: passing ? previousLoginStatus : loginStatus,
      loginMessage: mode === 'login' ? '请在平台窗口扫码登录，完成后自动同步账号' : '正在检查登录状态',
      lastCheckAttemptAt: now,
    })
    this.#running.set(id, watch)
    window.once('closed', () => this.#closed(watch, same))
    this.#follow(watch).catch(() => this.stop(id)) // what it found can't be written down
    return watch
  }

  /** Ends a watch without an answer. */
  stop(id: string): void {
    const watch = this.#running.get(id)
    this.#running.delete(id)
    watch?.stop.abort()
  }

  /** The application ends, or somebody else signs in: the accounts keep the state that they had. */
  stopAll(): void {
    for (const { id } of this.all()) {
      this.stop(id)
      if (this.#hub.accounts.has(id)) this.#restore(id, '已保留最近登录状态')
    }
  }

  /** Ends a watch that has its answer. */
  async complete(watch: Watch): Promise<void> {
    if (this.#running.get(watch.id) !== watch) return
    this.stop(watch.id)
    if (watch.closes) await watch.window.close()
  }

  async #follow(watch: Running): Promise<void> {
    const { signal } = watch.stop
    while (await pause(EVERY, true, { signal, ref: false }).catch(() => false)) {
      if (!watch.current()) return this.stop(watch.id)
      const rests = await this.#look(watch).catch(() => false) // a page that can't be read now can be later
      if (rests || signal.aborted) return
      if (!watch.current()) return this.stop(watch.id)
      if (Date.now() >= watch.end) return this.#late(watch)
    }
  }

  /** True when there is nothing more to look for. */
  async #look(watch: Running): Promise<boolean> {
    const { accounts, windows } = this.#hub
    const { id, mode, window, platform } = watch
    const { prepare } = platforms[platform].login
    if (mode === 'login' && prepare && windows.isTrusted(id, window.url)) await window.call(prepare).catch(() => {})
    const identity = await this.#hub.look(id, window)
    if (!watch.current()) return false
    if (!identity.loggedIn && mode === 'login' && (await this.#rescue(watch, identity))) return false
    if (mode === 'check') await this.#allowTime(watch, identity)
    if (!watch.current()) return false
    const decision = decide(mode, accounts.row(id), identity, watch.last)
    watch.last = signature(identity)
    watch.issue = identity.issue ?? watch.issue
    return this.#act(watch, identity, decision)
  }

  async #act(watch: Running, identity: AccountIdentity, decision: Decision): Promise<boolean> {
    const { id, window } = watch
    switch (decision.next) {
      case 'confirm':
        if (!(await completeProfile(this.#hub, watch, identity))) return false // the page went on: look at the next one
        await this.complete(watch)
        return true
      case 'lost':
        this.#lost(id, decision.message)
        await this.complete(watch)
        return true
      case 'ask': {
        if (watch.done.has(decision.about)) return false
        watch.done.add(decision.about)
        watch.end = Date.now() + TEN_MINUTES
        const previousLoginStatus = decision.about === 'verification' ? 'not_logged_in' : undefined
        this.#say(watch, decision.message, { previousLoginStatus, checkedAt: Date.now() })
        await window.show()
        return false
      }
      case 'wait':
        if (decision.message) this.#say(watch, decision.message)
        return false
    }
  }

  #say(watch: Running, loginMessage: string, more: Parameters<PlatformAccounts['updateSession']>[1] = {}): void {
    if (watch.said === loginMessage) return
    watch.said = loginMessage
    this.#hub.accounts.updateSession(watch.id, { loginMessage, ...more })
  }

  #lost(id: string, loginMessage: string): void {
    const loginStatus = 'not_logged_in'
    const values = { loginStatus, previousLoginStatus: loginStatus, loginMessage, checkedAt: Date.now() } as const
    this.#hub.accounts.updateSession(id, values)
  }

  /** Leads on a page that hangs after the login has succeeded. */
  async #rescue(watch: Running, identity: AccountIdentity): Promise<boolean> {
    const { rescue } = platforms[watch.platform].login
    if (!rescue || watch.done.has('rescue')) return false
    const { settings, windows } = this.#hub
    const { id, window, memory } = watch
    const request = (url: string) => windows.request(id, url, { signal: AbortSignal.timeout(5000), limit: 65_536 })
    const look = { window, identity, settings, memory, request, now: Date.now() }
    const address = await rescue.address(look).catch(() => undefined)
    if (!address || !watch.current()) return false
    watch.done.add('rescue')
    this.#say(watch, rescue.message)
    await window.navigate(address, { force: true })
    return true
  }

  /** A platform's own page can take minutes until it is there. */
  async #allowTime(watch: Running, identity: AccountIdentity): Promise<void> {
    const { window, done, platform } = watch
    const { isSlow } = platforms[platform].login
    if (!isSlow || done.has('patience') || identity.loggedIn || identity.loggedOut) return
    if (identity.issue || identity.verificationRequired || window.broken) return
    if (!(await isSlow(window, this.#hub.settings)) || !watch.current()) return
    done.add('patience')
    watch.end = watch.began + SLOW_PAGE
    this.#say(watch, `${platformMetadata[platform].name}后台加载较慢，正在后台等待账号资料`)
  }

  async #late(watch: Running): Promise<void> {
    const { id, issue, done, window } = watch
    const status = done.has('verification') ? 'not_logged_in' : 'unknown'
    const reasons = { rate_limited: '平台提示访问频繁，请稍后再试', network_error: '平台网络异常，请稍后再试' }
    const loginMessage = reasons[issue as keyof typeof reasons] ?? '暂未能确认登录状态，请稍后检测'
    if (this.#isOpen(id))
      this.#hub.accounts.updateSession(id, { loginStatus: status, previousLoginStatus: status, loginMessage })
    // What the user still looks at stays open.
    if (window.shown) this.stop(id)
    else await this.complete(watch)
  }

  /** The user closed the window, or its browser ended. */
  #closed(watch: Running, same: () => boolean): void {
    if (this.#running.get(watch.id) !== watch) return
    this.stop(watch.id)
    if (same() && this.#hub.accounts.has(watch.id)) this.#restore(watch.id, '检测未完成，已保留最近状态')
  }

  /** Nobody has said yet whether the account is logged in. */
  #isOpen(id: string): boolean {
    const { loginStatus } = this.#hub.accounts.row(id)
    return loginStatus === 'logging_in' || loginStatus === 'checking'
  }

  /** Gives back the state from before a login or check that came to nothing. */
  #restore(id: string, kept: string): void {
    const { accounts } = this.#hub
    if (!this.#isOpen(id)) return
    const { previousLoginStatus, pending } = accounts.row(id)
    const loginMessage = pending ? '扫码已取消，尚未添加账号' : kept
    try {
      accounts.updateSession(id, { loginStatus: previousLoginStatus || 'unknown', loginMessage })
    } catch {} // the disk is full: the next look at the account tells
  }
}
