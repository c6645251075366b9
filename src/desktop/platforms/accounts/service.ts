import { join } from 'node:path'
import type { AccountCheckProgress, PlatformAccount } from '../../../shared/publishing/account.ts'
import { isPlatform, type PlatformId } from '../../../shared/publishing/platforms.ts'
import type { Account } from '../../account/account.ts'
import type { CredentialStorage } from '../../account/credential-store.ts'
import { stillTrue } from '../../base/still-true.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import { addresses } from '../addresses.ts'
import type { PlatformSite, SeenIdentity } from '../publish-run.ts'
import type { PlatformSettings } from '../settings.ts'
import { Avatars } from './avatars.ts'
import { AccountChecks } from './checks.ts'
import { type AccountDeliveries, assertIdle, noDeliveries } from './deliveries.ts'
import type { AccountIdentity } from './identity.ts'
import { inspect, isCurrent } from './inspect.ts'
import { logins } from './logins.ts'
import { completeProfile } from './profile.ts'
import { PlatformPublishDefaults } from './publish-defaults.ts'
import { PlatformAccounts } from './store.ts'
import { Watches, type WatchHost } from './watch.ts'
import { AccountWindows } from './windows.ts'

const REOPEN = 60_000

export interface PlatformAccountsOptions {
  /** Keeps the records of the accounts. */
  folder: string
  /** Keeps their browsers' profiles. */
  profiles: string
  account: Account
  storage: CredentialStorage
  settings: PlatformSettings
  headless?: boolean
}

/** The user's accounts on the platforms: logged in once, looked after, and lent to publishing. */
export function openPlatformAccounts({ folder, profiles, account, storage, settings, headless }: PlatformAccountsOptions) {
  const accounts = new PlatformAccounts(folder, account, storage)
  const defaults = new PlatformPublishDefaults(folder, accounts)
  const avatars = new Avatars(folder, accounts, settings)
  const windows = new AccountWindows(accounts, { profiles, settings, headless })
  const places = addresses(settings)
  const session = () => account.token && [account.revision, accounts.whose()]
  const sameSession = () => {
    const same = stillTrue(session)
    return () => account.token !== '' && same()
  }
  let deliveries: AccountDeliveries = noDeliveries

  const host: WatchHost = {
    ...{ accounts, windows, settings, sameSession },
    inspect: look,
    async confirm(watch, identity) {
      const done = await completeProfile({ accounts, windows, avatars, settings, inspect: look, remember }, watch, identity)
      if (done) await watches.complete(watch)
      else if (watches.of(watch.id) === watch) watches.stop(watch.id)
    },
  }
  const watches = new Watches(host)
  const checks = new AccountChecks({ ...host, watches, deliveries: () => deliveries })

  async function look(id: string, window: PlatformWindow): Promise<AccountIdentity> {
    const { pending, platform } = accounts.row(id)
    const watch = watches.of(id)
    const identity = await inspect(window, {
      account: () => accounts.row(id),
      session,
      loggingIn: pending === true || (watch?.mode === 'login' && !watch.verification),
      home: places[platform].home,
      isTrusted: url => windows.isTrusted(id, url),
    })
    if (identity.issue === 'rate_limited') deliveries.pause(id, window.id)
    return identity
  }

  /** Writes down who is logged in, while what that was read from still holds. */
  function remember(id: string, identity: AccountIdentity): void {
    const { platform, platformUserId } = accounts.row(id)
    const stranger = logins[platform].bound && platformUserId && identity.platformUserId !== platformUserId
    if (!identity.loggedIn || !isCurrent(identity) || stranger) return
    const { fansCount, fansDisplay, worksCount, worksDisplay } = identity
    const now = Date.now()
    accounts.updateSession(id, {
      ...{ pending: false, loginStatus: 'logged_in', previousLoginStatus: 'logged_in', loginMessage: '登录有效' },
      ...{ platformName: identity.name, platformUserId: identity.platformUserId, checkedAt: now },
      ...(fansCount !== undefined && { fansCount, fansDisplay: fansDisplay ?? String(fansCount), fansUpdatedAt: now }),
      ...(worksCount !== undefined && {
        worksCount,
        worksDisplay: worksDisplay ?? String(worksCount),
        worksUpdatedAt: now,
      }),
    })
  }

  function loginLost(id: string, { verification = false, unconfirmed = false } = {}): void {
    const now = Date.now()
    const status = unconfirmed ? 'unknown' : 'not_logged_in'
    const message = verification ? '请在平台窗口完成安全验证后继续' : '登录已失效，请重新登录'
    accounts.updateSession(id, {
      ...{ loginStatus: status, previousLoginStatus: status },
      loginMessage: unconfirmed ? '暂未能确认登录状态，请稍后检测' : message,
      ...(unconfirmed ? { lastCheckAttemptAt: now } : { checkedAt: now }),
    })
  }

  /** Opens the platform's own login before the user, and watches what comes of it. */
  async function login(id: string): Promise<void> {
    assertIdle(deliveries.of(id), { toLogIn: true })
    const { platform, loginStatus, lastLoginOpenedAt = 0 } = accounts.enabled(id)
    if (!windows.own(id)) {
      const wait = Math.ceil((lastLoginOpenedAt + REOPEN - Date.now()) / 1000)
      if (wait > 0) throw new Error(`请等待 ${wait} 秒后再打开登录，避免频繁请求二维码`)
      accounts.updateSession(id, { lastLoginOpenedAt: Date.now() })
    }
    const page = places[platform].login
    const window = await windows.openOwn(id, page, { show: true, purpose: 'interactive' })
    if (watches.of(id)?.mode === 'login') return
    // A window that was open for something else may stand anywhere.
    if (platform === 'kuaishou' && loginStatus !== 'logged_in') window.navigate(page).catch(() => {})
    watches.start(id, window, 'login')
  }

  /** The platform's home for the user, which is looked at as long as it is open. */
  async function openBackend(id: string): Promise<void> {
    assertIdle(deliveries.of(id))
    const { platform, loginStatus } = accounts.enabled(id)
    if (loginStatus !== 'logged_in') throw new Error('请先登录平台并确认登录有效')
    const window = await windows.openOwn(id, places[platform].home, { show: true, purpose: 'backend' })
    const first = window.purpose !== 'backend' || !window.listenerCount('loaded')
    window.purpose = 'backend'
    const checkAgain = () => {
      if (!accounts.has(id) || watches.of(id) || deliveries.of(id).length || !windows.isTrusted(id, window.url)) return
      watches.start(id, window, 'check')
    }
    if (first) window.on('loaded', checkAgain).on('moved', checkAgain)
    const watch = watches.of(id)
    if (watch) watch.closes = false
    else watches.start(id, window, 'check')
  }

  async function fillLogin(id: string): Promise<void> {
    accounts.enabled(id)
    const window = windows.own(id)
    if (!window || !windows.isTrusted(id, window.url)) throw new Error('请先打开此账号的登录窗口')
    const saved = accounts.credentials(id)
    if (!saved.password) throw new Error('尚未保存账号密码')
    if (!(await window.call<boolean>('fillLogin', saved)))
      throw new Error('请在平台窗口切换到账号密码登录，再填入已保存信息')
  }

  const view = (id: string): PlatformAccount => accounts.view(accounts.row(id))
  const seen = (): PlatformAccount[] =>
    accounts.list().map(row => ({ ...accounts.view(row), avatarVersion: avatars.file(row) && row.avatarVersion }))
  const done = async (work: Promise<unknown>): Promise<true> => {
    await work
    return true
  }

  return {
    owner: () => accounts.whose(),
    sameSession,
    account: (id: string): PlatformAccount => accounts.row(id),
    openWindow: (id: string, url: string, options: { show: boolean; purpose: string }) => windows.open(id, url, options),
    addresses: (id: string) => places[accounts.row(id).platform],
    inspect: look as (id: string, window: PlatformWindow) => Promise<SeenIdentity>,
    remember: remember as (id: string, identity: SeenIdentity) => void,
    loginLost,
    site: (platform: PlatformId): PlatformSite => {
      const { hosts, domain } = settings[platform]
      return { origin: `https://${hosts.creator}`, domain, apiEnabled: true }
    },
    operations: {
      addPlatformAccount(platform: PlatformId) {
        if (!isPlatform(platform)) throw new Error('此平台的扫码添加暂未开放')
        return done(login(accounts.createPending(platform)))
      },
      savePlatformAccount({ id, alias }: { id: string; alias: string }) {
        if (!id) throw new Error('请通过扫码添加平台账号')
        return view(accounts.save({ id, platform: accounts.row(id).platform, alias }).id)
      },
      saveGlobalPublishDefaults: defaults.save.bind(defaults),
      syncGlobalPublishDefaults(ids: string[]) {
        defaults.sync(ids)
        return { count: ids.length, accounts: seen() }
      },
      savePlatformPublishDefaults: (id: string, input: Record<string, unknown>) =>
        view(accounts.savePublishDefaults(id, input).id),
      checkAllPlatformAccounts: (): AccountCheckProgress => checks.checkAll(),
      fillPlatformCredentials: (id: string) => done(fillLogin(id)),
      checkPlatformAccount: (id: string) => done(checks.check(id)),
      openPlatformBackend: (id: string) => done(openBackend(id)),
      loginPlatform: (id: string) => done(login(id)),
      refreshBilibiliPartitions(): never {
        throw new Error('B站投稿选项暂不可用，请稍后重试')
      },
    },
    snapshot() {
      // The first login of an account shows while it goes on.
      const logins = accounts.pendingLogins().filter(({ id }) => watches.of(id)?.mode === 'login')
      return {
        platformAccounts: seen(),
        platformLogins: logins,
        platformAccountCheck: checks.progress,
        globalPublishDefaults: defaults.get(),
      }
    },
    bilibiliLists: () => ({ bilibiliPartitions: [], bilibiliCreationStatements: [] }),
    avatar: (id: string) => avatars.file(accounts.row(id)),

    /** With its logins and every window that is open for it. */
    async remove(id: string): Promise<void> {
      const row = accounts.row(id)
      watches.stop(id)
      await windows.clear(id)
      accounts.remove(id)
      await avatars.remove(row)
    },
    /** Looks after the accounts of whoever has signed in. */
    start(theirs: AccountDeliveries = noDeliveries): void {
      deliveries = theirs
      declareAi(accounts, defaults)
      checks.start()
    },
    async stop(): Promise<void> {
      checks.stop()
      for (const { id } of watches.all()) {
        watches.stop(id)
        if (accounts.has(id)) watches.restore(id, '已保留最近登录状态')
      }
      await windows.end()
    },
    /** Where a damaged list of accounts was put. */
    movedAside: accounts.movedAside,
  }
}

export const accountFolders = (folder: string) => ({
  folder: join(folder, 'Publishing', 'platforms'),
  profiles: join(folder, 'Partitions'),
})
