import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { hash } from '../../base/digest.ts'
import { AccountBrowser } from '../../browser/account-browser.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { RequestOptions, SessionResponse } from '../../browser/session-request.ts'
import { pageScripts } from '../engine/page-scripts.ts'
import { isRefusal } from '../engine/refusal.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { isTrusted, platforms } from '../platforms.ts'
import type { PlatformAccounts } from './store.ts'

export interface AccountWindowsOptions {
  /** Holds a browser profile for each account. */
  profiles: string
  settings: PlatformSettings
  headless?: boolean
}

export type Purpose = 'interactive' | 'check' | 'backend' | 'publishing' | 'rate-check' | 'identity-check'

/**
 * Where the browser profile of a partition lies. On Windows no path may have more than 260 characters, and what pages keep in
 * a profile lies deep, so new ones have a short name there.
 */
function profileFolder(profiles: string, partition: string): string {
  const folder = join(profiles, partition)
  return process.platform === 'win32' && !existsSync(folder) ? join(profiles, hash(partition).slice(0, 12)) : folder
}

/** The accounts' browsers. Besides those of its deliveries, an account has one window of its own. */
export class AccountWindows {
  readonly #accounts: PlatformAccounts
  readonly #options: AccountWindowsOptions
  readonly #browsers = new Map<string, AccountBrowser>()
  readonly #own = new Map<string, PlatformWindow>()
  readonly #opening = new Map<string, Promise<PlatformWindow>>()

  constructor(accounts: PlatformAccounts, options: AccountWindowsOptions) {
    this.#accounts = accounts
    this.#options = options
  }

  #browserOf(id: string): AccountBrowser {
    const partition = this.#accounts.partition(id)
    const known = this.#browsers.get(partition)
    if (known) return known
    const { profiles, settings, headless } = this.#options
    const { platform } = this.#accounts.row(id)
    const browser = new AccountBrowser({
      profile: profileFolder(profiles, partition),
      headless,
      args: settings.browserArguments,
      scripts: () => pageScripts(settings, platform),
      mirrors: platforms[platform].mirrors?.(settings),
      posting: {
        paths: settings[platform].posting,
        refuses: answer => isRefusal(platforms[platform].failureCode, answer),
      },
    })
    this.#browsers.set(partition, browser)
    return browser
  }

  isTrusted(id: string, url: string): boolean {
    return isTrusted(this.#options.settings, this.#accounts.row(id).platform, url)
  }

  /** A new window with the account's login; the address loads behind its back. */
  async open(id: string, url: string, { show, purpose }: { show: boolean; purpose: string }): Promise<PlatformWindow> {
    const { platform } = this.#accounts.row(id)
    const trusts = (address: string) => isTrusted(this.#options.settings, platform, address)
    const window = await this.#browserOf(id).open(url, { shown: show, trusts })
    window.purpose = purpose
    window.on('failed', () => {
      try {
        this.#accounts.updateSession(id, { loginMessage: '平台页面未能打开，请检查网络后重试' })
      } catch {} // the account is gone
    })
    return window
  }

  own(id: string): PlatformWindow | undefined {
    const window = this.#own.get(id)
    return window?.closing ? undefined : window
  }

  /** The account's own window, where it stands; a new one when it has none. */
  async openOwn(id: string, url: string, options: { show: boolean; purpose: Purpose }): Promise<PlatformWindow> {
    const known = this.own(id) ?? (await this.#opening.get(id))
    if (known) {
      if (options.show) await known.show()
      return known
    }
    const opening = this.open(id, url, options).finally(() => this.#opening.delete(id))
    this.#opening.set(id, opening)
    const window = await opening
    window.sound(true).catch(() => {}) // only deliveries work unheard
    this.#own.set(id, window)
    window.once('closed', () => {
      if (this.#own.get(id) === window) this.#own.delete(id)
    })
    return window
  }

  /** Asks a service of the platform as the account. */
  request(id: string, url: string, options?: RequestOptions): Promise<SessionResponse> {
    return this.#browserOf(id).request(url, options)
  }

  /** Ends the account's browser, and deletes its profile with every login in it. */
  async clear(id: string): Promise<void> {
    const partition = this.#accounts.partition(id)
    await this.#browserOf(id).clear()
    this.#browsers.delete(partition)
  }

  async end(): Promise<void> {
    await Promise.all([...this.#browsers.values()].map(browser => browser.end()))
    this.#browsers.clear()
  }
}
