/*
 * Joins the hub, the global defaults and the checks into the one object through which accounts are
 * used. The parts are built on the same hub, so a login, a check and a removal see the same
 * accounts, windows and watches. Calls under `operations` pass their work on and answer with
 * `true`, a fresh view of the account or a small summary, while `snapshot` gathers the current
 * state. `start` hands the hub its deliveries, which signing in consults before it opens a window.
 */
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { isPlatform, type PlatformId } from '../../../shared/publishing/platforms.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { PlatformSite, SeenIdentity } from '../engine/publish-run.ts'
import { siteOf } from '../engine/settings.ts'
import { platforms } from '../platforms.ts'
import { aiDeclaration } from './ai-declaration.ts'
import { AccountChecks } from './checks.ts'
import { boundId } from './decide.ts'
import type { AccountDeliveries } from './deliveries.ts'
import { AccountHub, type HubOptions } from './hub.ts'
import { identityAtHome } from './identity-at-home.ts'
import { PlatformPublishDefaults } from './publish-defaults.ts'
import { fillSavedLogin, logIn, openBackend } from './sign-in.ts'

/** The user's accounts on the platforms, as the rest of the application knows them. */
export function openPlatformAccounts(options: HubOptions) {
  const hub = new AccountHub(options)
  const { accounts, windows, watches, avatars, catalogs, settings, places } = hub
  const defaults = new PlatformPublishDefaults(options.folder, accounts)
  const declareAi = aiDeclaration(options.folder, accounts, defaults)
  const checks = new AccountChecks(hub)

  const seen = (id: string): PlatformAccount => {
    const row = accounts.row(id)
    // The version is given only while there is a picture file for the row; otherwise it stays
    // empty, even if the row has one.
    return { ...accounts.view(row), avatarVersion: avatars.file(row) && row.avatarVersion }
  }
  const list = () => accounts.list().map(({ id }) => seen(id))
  // Turns work without a result into the answer `true`; a failure still reaches the caller.
  const done = async (work: Promise<void>): Promise<true> => {
    await work
    return true
  }

  return {
    owner: () => accounts.whose(),
    sameSession: () => hub.sameSession(),
    account: (id: string): PlatformAccount => accounts.row(id),
    openWindow: (id: string, url: string, how: { show: boolean; purpose: string }) => windows.open(id, url, how),
    addresses: (id: string) => places[accounts.row(id).platform],
    async inspect(id: string, window: PlatformWindow): Promise<SeenIdentity> {
      const seen = await hub.look(id, window)
      const account = accounts.row(id)
      // For an account bound to an id a name is not enough. If the page shows the name but no id,
      // this is not whole, and the identity may be looked up at home below.
      const isWhole = seen.loggedIn && (!boundId(account) || seen.platformUserId)
      const told = isWhole || seen.loggedOut || seen.verificationRequired
      // Only windows opened for publishing take this way, and only on platforms whose settings
      // have `atHome`; all others get what the page said.
      const silent = platforms[account.platform].identity.atHome && window.root.purpose === 'publishing'
      return silent && !told ? identityAtHome(hub, id, window) : seen
    },
    remember: (id: string, identity: SeenIdentity) => hub.remember(id, identity as Parameters<typeof hub.remember>[1]),
    choices: (id: string) => catalogs.of(id),
    refreshChoices: (id: string) => catalogs.refresh(id),
    loginLost: hub.loginLost.bind(hub),
    site: (platform: PlatformId): PlatformSite => siteOf(settings, platform),

    operations: {
      async addPlatformAccount(platform: PlatformId) {
        // Asked before `createPending`, so an unknown platform leaves no pending account behind.
        if (!isPlatform(platform)) throw new Error('此平台的扫码添加暂未开放')
        return done(logIn(hub, accounts.createPending(platform)))
      },
      savePlatformAccount({ id, alias }: { id: string; alias: string }) {
        if (!id) throw new Error('请通过扫码添加平台账号')
        // The platform comes from the stored row, so giving an alias can't move the account to
        // another platform.
        return seen(accounts.save({ id, platform: accounts.row(id).platform, alias }).id)
      },
      saveGlobalPublishDefaults: (...args: Parameters<typeof defaults.save>) => defaults.save(...args),
      syncGlobalPublishDefaults(ids: string[]) {
        // Throws unless all the accounts were written, so the count below is simply the number of
        // ids.
        defaults.sync(ids)
        return { count: ids.length, accounts: list() }
      },
      savePlatformPublishDefaults(id: string, input: Record<string, unknown>) {
        // Has to come before the save: a choice that is refused here is not stored.
        catalogs.assertOffered(id, input)
        return seen(accounts.savePublishDefaults(id, input).id)
      },
      checkAllPlatformAccounts: () => checks.checkAll(),
      checkPlatformAccount: (id: string) => done(checks.check(id)),
      loginPlatform: (id: string) => done(logIn(hub, id)),
      openPlatformBackend: (id: string) => done(openBackend(hub, id)),
      fillPlatformCredentials: (id: string) => done(fillSavedLogin(hub, id)),
      async refreshBilibiliPartitions(id?: string) {
        await catalogs.refreshAll(id)
        // The snapshot's long names are shortened for this answer, and `bilibiliCatalogs` becomes
        // `catalogs`.
        const { bilibiliPartitions: partitions, bilibiliCreationStatements: statements, ...rest } = catalogs.snapshot()
        return { partitions, statements, catalogs: rest.bilibiliCatalogs }
      },
    },

    snapshot() {
      // Runs before the accounts and defaults are read, so whatever it changes in them is already
      // part of this snapshot.
      declareAi()
      return {
        platformAccounts: list(),
        platformLogins: accounts.pendingLogins().filter(({ id }) => watches.of(id)?.mode === 'login'),
        platformAccountCheck: checks.progress,
        globalPublishDefaults: defaults.get(),
        ...catalogs.snapshot(),
      }
    },
    bilibiliLists() {
      const { bilibiliPartitions, bilibiliCreationStatements } = catalogs.snapshot()
      return { bilibiliPartitions, bilibiliCreationStatements }
    },
    avatar: (id: string) => avatars.file(accounts.row(id)),

    /** With its logins and every window that is open for it. */
    async remove(id: string): Promise<void> {
      // The row is fetched first because the picture is removed by it after the account is gone.
      // The watch stops before its windows are cleared, so it doesn't follow their closing or
      // write to an account that is being removed.
      const row = accounts.row(id)
      watches.stop(id)
      await windows.clear(id)
      accounts.remove(id)
      await avatars.remove(row)
    },

    /** Looks after the accounts of whoever has signed in. */
    start(deliveries: AccountDeliveries): void {
      // Set before the checks start, so that they find these deliveries in the hub from their
      // first run.
      hub.deliveries = deliveries
      checks.start()
    },
    /** Ends every window, login and check. */
    async stop(): Promise<void> {
      // Checks and watches stop first, since both work with the windows that are ended last.
      checks.stop()
      watches.stopAll()
      await windows.end()
    },
    /** Where the list of accounts was put when it could not be read. */
    movedAside: accounts.movedAside,
  }
}
