import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import type { Platform } from '../../dev/stand-ins/platforms/scenario.ts'
import type { Account } from '../../src/desktop/account/account.ts'
import { openPlatformAccounts } from '../../src/desktop/platforms/accounts/service.ts'
import type { PlatformService } from '../../src/desktop/publishing/platform-service.ts'
import { program } from '../program.ts'
import { until } from '../until.ts'
import { afterLogin, openPlatforms } from './account.ts'

// Accounts from their first login on, as the user meets them: over the real browser and the stand-in platforms.

async function openAccounts(t: TestContext) {
  const platforms = await openPlatforms()
  const { folder, settings, world } = platforms
  const account = { token: 'token', user: { id: 'user' }, server: 'http://server', revision: 1 } as unknown as Account
  const storage = testStorage(folder)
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
        'the account',
        () => view().length > before,
        () => service.snapshot(),
      )
      const { id } = view().at(-1)!
      await afterLogin(() => stateOf(id), service.operations.checkPlatformAccount)
      return id
    },
    /** Checks them all, to the end. */
    async check(id: string) {
      service.operations.checkAllPlatformAccounts()
      await until(
        'the end of the check',
        () => !service.snapshot().platformAccountCheck.active,
        () => service.snapshot(),
      )
      return stateOf(id)
    },
  }
  function stateOf(id: string) {
    return view().find(one => one.id === id)!
  }
}

for (const platform of ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const)
  test(`${platform}: add, log in, start anew, still logged in; an expired login is noticed`, async t => {
    const accounts = await openAccounts(t)
    accounts.world.people[0]!.name = '小满  说茶' // pages show one blank
    const id = await accounts.add(platform)
    const [account] = accounts.view()
    assert.deepEqual([account!.name, account!.fansCount, account!.worksCount], ['小满 说茶', 12_000, 36])
    assert.deepEqual([account!.loginStatus, account!.loginMessage], ['logged_in', '登录有效'])
    const { bilibiliCatalogs } = accounts.service.snapshot()
    assert.equal(bilibiliCatalogs[id]?.partitions.length, platform === 'bilibili' ? 5 : undefined)
    assert.ok(!('owner' in account!) && !('avatarSource' in account!) && !('password_cipher' in account!))
    await accounts.restart()
    assert.equal((await accounts.check(id)).loginMessage, '登录有效')
    accounts.world.expire(platform)
    const lost = await accounts.check(id)
    assert.deepEqual([lost.loginStatus, lost.loginMessage], ['not_logged_in', '登录已失效，请主动打开登录窗口重新登录'])
  })

test('two accounts of one platform never mix, and one that is removed leaves nothing behind', async t => {
  const accounts = await openAccounts(t)
  const { folder, service, world } = accounts
  const first = await accounts.add('douyin', '1001')
  const second = await accounts.add('douyin', '1002')
  assert.deepEqual(
    accounts.view().map(({ name }) => name),
    ['小满说茶', '山野骑行'],
  )
  const avatar = service.avatar(first)!
  assert.ok(existsSync(avatar) && avatar !== service.avatar(second))
  const profiles = join(folder, 'profiles')
  assert.equal(readdirSync(profiles).length, 2)
  await service.remove(first)
  assert.ok(!existsSync(avatar))
  assert.equal(readdirSync(profiles).length, 1)
  const { name, loginMessage } = await accounts.check(second)
  assert.deepEqual([name, loginMessage], ['山野骑行', '登录有效'])

  // Somebody else sees none of it.
  Object.assign(accounts.account, { user: { id: 'other' }, revision: 2 })
  assert.deepEqual(service.snapshot().platformAccounts, [])
  await assert.rejects(service.operations.loginPlatform(second), /不属于当前岚音口播账号/)
  assert.equal(world.posts.length, 0)
})

test('a login whose page hangs is led on; the next one has to wait a minute', async t => {
  const accounts = await openAccounts(t)
  const { service, world } = accounts
  for (const platform of ['kuaishou', 'channels', 'bilibili'] as const) {
    world.scenario[platform].login = 'stalled'
    const id = await accounts.add(platform)
    assert.equal(accounts.view().find(one => one.id === id)!.loginStatus, 'logged_in')
    world.scenario[platform].login = 'scan'
  }
  const { id } = accounts.view().find(({ platform }) => platform === 'bilibili')!
  // As long as the window of the last one is still closing, that one comes back.
  const isRefused = ({ message }: Error) => /请等待 \d+ 秒后再打开登录/.test(message)
  await until('the next login is refused', () => service.operations.loginPlatform(id).then(() => false, isRefused))

  // Its page for posts names nobody.
  const posts = `${service.site('bilibili').origin}/york/videoup`
  const window = await service.openWindow(id, posts, { show: false, purpose: 'publishing' })
  await window.navigate(posts)
  const { name, platformUserId } = await service.inspect(id, window)
  assert.deepEqual([name, platformUserId], ['小满说茶', '1001'])
})

test('a login that is given up leaves no account; the next one goes on with it', async t => {
  const accounts = await openAccounts(t)
  const { service, world } = accounts
  world.scenario.xiaohongshu.trouble = 'verify'
  await service.operations.addPlatformAccount('xiaohongshu')
  const state = () => service.snapshot().platformLogins[0]?.message
  await until('the check', () => state() === '请在小红书窗口完成短信或其他安全验证，完成后自动同步账号', state)
  assert.deepEqual(accounts.view(), [])
  const left = service.snapshot().platformLogins[0]!.id
  await service.stop()
  assert.deepEqual(service.snapshot().platformLogins, [])
  await accounts.restart()
  world.scenario.xiaohongshu.trouble = 'none'
  await assert.rejects(accounts.service.operations.addPlatformAccount('xiaohongshu'), /请等待/)
  assert.equal(accounts.service.account(left).pending, true)
})

const skip = process.platform === 'win32' && 'asks for the arguments of what runs, which Windows does not list'

test('the browsers end with an application that is killed in the middle of a login', { skip }, async t => {
  const { folder, settingsFile, end } = await openPlatforms()
  t.after(end)
  const child = spawn(process.execPath, [...program('test/platforms/one-login.ts'), folder, settingsFile], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(child.stdout, 'data')
  const browsers = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split(`${folder}/profiles`).length - 1
  assert.ok(browsers() > 0)
  child.kill('SIGKILL')
  await until('the end of the browsers', () => browsers() === 0, browsers)
})
