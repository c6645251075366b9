import { type PlatformId, platformIds } from '../../../shared/publishing/platforms.ts'
import type { Account } from '../../account/account.ts'
import type { CredentialStorage } from '../../account/credential-store.ts'
import { stillTrue } from '../../base/still-true.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { AccountIdentity, PlatformAddresses } from '../engine/platform.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { platforms } from '../platforms.ts'
import { Avatars } from './avatars.ts'
import { Catalogs } from './catalogs.ts'
import { boundId } from './decide.ts'
import { type AccountDeliveries, noDeliveries } from './deliveries.ts'
import { inspect, isCurrent } from './inspect.ts'
import { PlatformAccounts } from './store.ts'
import { Watches } from './watch.ts'
import { AccountWindows } from './windows.ts'

export interface HubOptions {
  /** Keeps the records of the accounts. */
  folder: string
  /** Keeps the profiles of their browsers. */
  profiles: string
  account: Account
  storage: CredentialStorage
  settings: PlatformSettings
  headless?: boolean
}

const addressesOf = (settings: PlatformSettings) =>
  Object.fromEntries(platformIds.map(id => [id, platforms[id].addresses(settings)])) as AccountHub['places']

/** The accounts with their browsers, and who was seen logged in there. Everything about accounts takes it first. */
export class AccountHub {
  readonly accounts: PlatformAccounts
  readonly windows: AccountWindows
  readonly watches: Watches
  readonly avatars: Avatars
  readonly catalogs: Catalogs
  readonly settings: PlatformSettings
  readonly places: Record<PlatformId, PlatformAddresses>
  deliveries: AccountDeliveries = noDeliveries
  readonly #account: Account

  constructor({ folder, profiles, account, storage, settings, headless }: HubOptions) {
    this.#account = account
    this.settings = settings
    this.places = addressesOf(settings)
    this.accounts = new PlatformAccounts(folder, account, storage)
    this.windows = new AccountWindows(this.accounts, { profiles, settings, headless })
    this.avatars = new Avatars(folder, this.accounts, settings)
    this.catalogs = new Catalogs(folder, this.accounts, this.windows, settings)
    this.watches = new Watches(this)
  }

  #session() {
    const { token, revision } = this.#account
    return token && [revision, this.accounts.whose()]
  }

  /** A test that holds while the same person is signed in. */
  sameSession(): () => boolean {
    const same = stillTrue(() => this.#session())
    return () => this.#account.token !== '' && same()
  }

  /** Who is logged in in a window of the account. */
  async look(id: string, window: PlatformWindow): Promise<AccountIdentity> {
    const { accounts, windows, places } = this
    const { pending, platform } = accounts.row(id)
    const watch = this.watches.of(id)
    const identity = await inspect(window, {
      account: () => accounts.row(id),
      session: () => this.#session(),
      loggingIn: pending === true || (watch?.mode === 'login' && !watch.done.has('verification')),
      home: places[platform].home,
      isTrusted: url => windows.isTrusted(id, url),
    })
    if (identity.issue === 'rate_limited') this.deliveries.pause(id, window.id)
    return identity
  }

  /** Writes down who is logged in, while what that was read from still holds. */
  remember(id: string, identity: AccountIdentity): void {
    const row = this.accounts.row(id)
    const own = boundId(row)
    if (!identity.loggedIn || !isCurrent(identity) || (own && identity.platformUserId !== own)) return
    const { fansCount, fansDisplay, worksCount, worksDisplay } = identity
    const now = Date.now()
    this.accounts.updateSession(id, {
      pending: false,
      loginStatus: 'logged_in',
      previousLoginStatus: 'logged_in',
      loginMessage: '登录有效',
      checkedAt: now,
      platformName: identity.name,
      // Somebody else may have the new name.
      platformUserId: identity.platformUserId ?? (identity.name === row.platformName ? undefined : ''),
      ...(fansCount !== undefined && { fansCount, fansDisplay, fansUpdatedAt: now }),
      ...(worksCount !== undefined && { worksCount, worksDisplay, worksUpdatedAt: now }),
    })
  }

  /** A publication found out that the account isn't logged in any more, or couldn't tell. */
  loginLost(id: string, { verification = false, unconfirmed = false } = {}): void {
    const now = Date.now()
    const status = unconfirmed ? 'unknown' : 'not_logged_in'
    const lost = verification ? '请在平台窗口完成安全验证后继续' : '登录已失效，请重新登录'
    this.accounts.updateSession(id, {
      loginStatus: status,
      previousLoginStatus: status,
      loginMessage: unconfirmed ? '暂未能确认登录状态，请稍后检测' : lost,
      ...(unconfirmed ? { lastCheckAttemptAt: now } : { checkedAt: now }),
    })
  }
}
