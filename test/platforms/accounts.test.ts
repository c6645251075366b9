import assert from 'node:assert/strict'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import type { Platform } from '../../dev/stand-ins/platforms/scenario.ts'
import type { Account } from '../../src/desktop/account/account.ts'
import { createCredentialStorage } from '../../src/desktop/account/credential-store.ts'
import { openPlatformAccounts } from '../../src/desktop/platforms/accounts/service.ts'
import type { PlatformService } from '../../src/desktop/publishing/platform-service.ts'
import { openPlatforms } from './account.ts'

// Accounts from their first login on, as the user meets them: over the real browser and the stand-in platforms.

async function openAccounts(t: TestContext) {
  const platforms = await openPlatforms()
  const { folder, settings, world } = platforms
  const account = { token: 'token', user: { id: 'user' }, server: 'http://server', revision: 1 } as unknown as Account
  const storage = createCredentialStorage({ platform: 'linux', directory: folder })
  const start = () => {
    const options = { folder: join(folder, 'platforms'), profiles: join(folder, 'profiles'), headless: true }
    const service = openPlatformAccounts({ ...options, account, storage, settings }) satisfies PlatformService
    service.start({ of: () => [], pause() {} })
    return service
  }
  let service = start()
  t.after(async () => {
    await service.stop()
    await platforms.end()
  })
  const view = () => service.snapshot().platformAccounts
  return {
    ...platforms,
    account,
    view,
    get service() {
      return service
    },
    async restart() {
      await service.stop()
      service = start()
    },
    /** Adds an account, and scans its code as soon as it shows. */
    async add(platform: Platform, person = '1001') {
      const before = view().length
      await service.operations.addPlatformAccount(platform)
      world.scan(platform, person)
      await until(
        () => view().length > before,
        () => service.snapshot(),
      )
      const { id } = view().at(-1)!
      await until(
        () => isWhole(id),
        () => service.snapshot(),
      )
      return id
    },
    /** Checks them all, to the end. */
    async check(id: string) {
      service.operations.checkAllPlatformAccounts()
      await until(
        () => !service.snapshot().platformAccountCheck.active,
        () => service.snapshot(),
      )
      return stateOf(id)
    },
  }
  function stateOf(id: string) {
    return view().find(one => one.id === id)!
  }
  function isWhole(id: string) {
    const { avatarVersion, fansCount, worksCount } = stateOf(id)
    return avatarVersion && fansCount !== undefined && worksCount !== undefined
  }
}

async function until(holds: () => unknown, about: () => unknown) {
  for (let tries = 0; !holds(); tries++) {
    if (tries > 600) assert.fail(`never came: ${JSON.stringify(about(), null, 1)}`)
    await pause(100)
  }
}

for (const platform of ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const)
  test(`${platform}: add, log in, start anew, still logged in; an expired login is noticed`, async t => {
    const accounts = await openAccounts(t)
    const id = await accounts.add(platform)
    const [account] = accounts.view()
    assert.deepEqual([account!.name, account!.fansCount, account!.worksCount], ['小满说茶', 12_000, 36])
    assert.deepEqual([account!.loginStatus, account!.loginMessage], ['logged_in', '登录有效'])
    assert.ok(!('owner' in account!) && !('avatarSource' in account!) && !('password_cipher' in account!))
    await accounts.restart()
    assert.equal((await accounts.check(id)).loginMessage, '登录有效')
    accounts.world.expire(platform)
    const lost = await accounts.check(id)
    assert.deepEqual([lost.loginStatus, lost.loginMessage], ['not_logged_in', '登录已失效，请主动打开登录窗口重新登录'])
  })
