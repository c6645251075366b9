import type { Account } from '../../src/desktop/account/account.ts'
import { hash } from '../../src/desktop/base/digest.ts'
import type { PlatformWindow } from '../../src/desktop/browser/platform-window.ts'
import type { PlatformService } from '../../src/desktop/publishing/platform-service.ts'
import type { PlatformAccount } from '../../src/shared/publishing/account.ts'
import { FakeWindow } from './fake-host.ts'

/** Accounts on a platform without a browser: whoever is signed in has these, and all are logged in. */
export function fakePlatforms(account: Account, ids: string[], Window = FakeWindow): PlatformService {
  const owner = () => (account.token ? hash(`${account.server}\0${account.user!.id}`) : undefined)
  const find = (id: string): PlatformAccount => {
    if (!owner() || !ids.includes(id)) throw new Error('平台账号不存在')
    return { id, owner: owner()!, platform: 'douyin', name: id, platformUserId: id } as PlatformAccount
  }
  const windows = new Set<FakeWindow>()
  const refuse = () => {
    throw new Error('not here')
  }
  return {
    owner,
    account: find,
    sameSession() {
      const { token, revision } = account
      return () => !!token && account.token === token && account.revision === revision
    },
    async openWindow(_id, url, { show }) {
      const window = new Window()
      Object.assign(window, { url, shown: show })
      windows.add(window)
      return window as unknown as PlatformWindow
    },
    addresses: () => ({ login: 'https://login', home: 'https://home', posted: [] }),
    inspect: async id => ({ loggedIn: true, loggedOut: false, name: id }),
    choices: () => undefined,
    async refreshChoices() {},
    remember() {},
    loginLost() {},
    site: () => ({ origin: 'https://creator.douyin.com', domain: 'douyin.com', apiEnabled: true }),
    operations: new Proxy({} as PlatformService['operations'], { get: () => refuse, ownKeys: () => [] }),
    snapshot: () => ({ platformAccounts: ids.map(find), platformLogins: [] }),
    bilibiliLists: () => ({ bilibiliPartitions: [], bilibiliCreationStatements: [] }),
    avatar: () => undefined,
    async remove() {},
    start() {},
    async stop() {
      await Promise.all([...windows].map(window => window.close()))
    },
  }
}
