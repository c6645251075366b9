import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { testStorage } from '../../../../dev/stand-ins/account/test-storage.ts'
import type { Account } from '../../account/account.ts'
import { isDue } from './checks.ts'
import { accountNamespace } from './owner.ts'
import { PlatformPublishDefaults } from './publish-defaults.ts'
import { PlatformAccounts, repair, type StoredAccount } from './store.ts'

function open(t: TestContext, content?: unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'accounts.json')
  if (content !== undefined) writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  const account = { token: 'token', user: { id: 'anna' }, server: 'https://server', revision: 1 } as unknown as Account
  const storage = testStorage(folder)
  const again = () => new PlatformAccounts(folder, account, storage)
  return { folder, file, account, storage, again, accounts: again() }
}

test('accounts belong to whoever added them, and passwords are never shown', t => {
  const { accounts, account, again, file } = open(t)
  const id = accounts.createPending('channels')
  assert.equal(accounts.createPending('channels'), id)
  assert.match(accounts.partition(id), /-login-v1$/)
  accounts.updateSession(id, { pending: false, platformName: '小满说茶' })
  const saved = accounts.save({ id, platform: 'channels', alias: ` ${'茶'.repeat(38)} `, password: '秘密' })
  assert.equal(saved.name, '茶'.repeat(38))
  assert.ok(!readFileSync(file, 'utf8').includes('秘密'))
  assert.deepEqual(again().credentials(id), { username: '', password: '秘密' })
  const view = accounts.view(accounts.row(id)) as object
  assert.ok('hasPassword' in view && view.hasPassword && !('password_cipher' in view) && !('owner' in view))
  assert.throws(() => accounts.save({ platform: 'channels', alias: `${'茶'.repeat(40)} ` }), /别名最多 40 字/)
  assert.throws(() => accounts.save({ id, platform: 'douyin' }), /不能更换平台/)

  Object.assign(account, { user: { id: 'ben' } })
  assert.deepEqual(accounts.list(), [])
  assert.throws(() => accounts.partition(id), /不属于当前/)
  Object.assign(account, { token: '' })
  assert.deepEqual([accounts.list(), accounts.pendingLogins()], [[], []])
  assert.throws(() => accounts.save({ platform: 'douyin' }), /请先登录/)
})

test('a password that nobody can open any more is asked for anew', t => {
  const before = open(t)
  const { id } = before.accounts.save({ platform: 'douyin', password: '秘密' })
  const { accounts: later, storage } = open(t, readFileSync(before.file, 'utf8'))
  storage.encryptString('a session') // under a key of its own
  const refusal = { message: /请重新输入此平台账号密码/, code: 'LEGACY_CREDENTIAL' }
  assert.throws(() => later.credentials(id), refusal, 'its key has been set aside')

  const old = { ...later.row(id), password_cipher: Buffer.from('v10 of the keychain').toString('base64') }
  const { accounts } = open(t, [old])
  assert.throws(() => accounts.credentials(id), refusal)
  assert.equal(accounts.view(accounts.row(id)).hasPassword, false)
})

test('a damaged list is put aside, never written over', t => {
  for (const content of ['{"rows":', { rows: [] }]) {
    const { accounts, folder } = open(t, content)
    accounts.createPending('douyin')
    const kept = readdirSync(folder).find(name => name.includes('damaged'))!
    assert.equal(accounts.movedAside, join(folder, kept))
    assert.equal(readFileSync(join(folder, kept), 'utf8'), typeof content === 'string' ? content : '{"rows":[]}')
  }
})

test('what the end of the application cut off is put right at the next start', () => {
  const cases: [Partial<StoredAccount>, Partial<StoredAccount>][] = [
    [{ loginStatus: 'checking', previousLoginStatus: 'logged_in' }, { loginStatus: 'logged_in' }],
    [{ loginStatus: 'logging_in' }, { loginStatus: 'unknown' }],
    [{ loginStatus: 'unknown', checkedAt: 1, loginMessage: '登录有效' }, { loginStatus: 'logged_in' }],
    [{ platform: 'xiaohongshu', platformName: '', loginStatus: 'not_logged_in' }, { pending: true }],
    [
      { loginStatus: 'logged_in', checkedAt: 1, lastCheckAttemptAt: 2, loginMessage: '平台网络异常，请稍后再试' },
      { loginStatus: 'unknown', previousLoginStatus: 'unknown' },
    ],
  ]
  for (const [stored, expected] of cases) {
    const row = { platform: 'douyin', platformName: '小满', loginMessage: '', ...stored } as StoredAccount
    repair(row)
    assert.deepEqual({ ...row, ...expected }, row)
  }
})

test('a check that the last end cut off stays over, also when nothing can be written', t => {
  const { accounts, again, folder } = open(t)
  const { id } = accounts.save({ platform: 'douyin' })
  accounts.updateSession(id, { platformName: '小满', loginStatus: 'checking', previousLoginStatus: 'logged_in' })
  const next = again()
  rmSync(folder, { recursive: true })
  writeFileSync(folder, 'no folder')
  assert.throws(() => next.updateSession(id, { loginMessage: '登录有效' }))
  assert.equal(next.row(id).loginStatus, 'logged_in')
})

test('settings for a whole platform reach all chosen accounts or none', t => {
  const { accounts, account, folder } = open(t)
  const defaults = new PlatformPublishDefaults(folder, accounts)
  const [first, second] = [accounts.save({ platform: 'douyin' }), accounts.save({ platform: 'kuaishou' })]
  defaults.save('douyin', { visibility: 'private' })
  assert.throws(() => defaults.sync([first.id, second.id]), /请先保存kuaishou的全局设置/)
  assert.equal(accounts.row(first.id).publishDefaults, undefined)
  for (const ids of [[], [first.id, first.id], undefined]) assert.throws(() => defaults.sync(ids as string[]), /请选择/)
  defaults.sync([first.id])
  assert.equal(accounts.row(first.id).publishDefaults?.visibility, 'private')
  Object.assign(account, { user: { id: 'ben' } })
  assert.deepEqual(defaults.get(), {})
  writeFileSync(join(folder, 'publish-defaults.json'), 'null')
  assert.throws(() => new PlatformPublishDefaults(folder, accounts), /平台全局设置损坏/)
})

test('accounts are looked at again when it is time', () => {
  const minute = 60_000
  const now = 100 * minute
  const cases: [boolean, Partial<StoredAccount>][] = [
    [false, { checkedAt: now - 10 * minute, lastCheckAttemptAt: now - 10 * minute, fansUpdatedAt: now - 10 * minute }],
    [true, { checkedAt: now - 10 * minute, lastCheckAttemptAt: now - 6 * minute, fansUpdatedAt: now - 31 * minute }],
    [false, { loginStatus: 'unknown', lastCheckAttemptAt: now - 4 * minute }],
    [true, { loginStatus: 'unknown', lastCheckAttemptAt: now - 6 * minute }],
    [true, { loginStatus: 'unknown', lastCheckAttemptAt: now + 480 * minute }], // the clock has been put right since
  ]
  for (const [due, account] of cases)
    assert.equal(isDue({ loginStatus: 'logged_in', ...account } as StoredAccount, now), due, JSON.stringify(account))
})

test('every spelling of one account server is the same server', () => {
  const same = ['https://a', 'https://a/', 'https://10.0.0.1']
  assert.deepEqual(
    [...same, 'https://b'].map(server => accountNamespace(server, same)),
    ['https://a', 'https://a', 'https://a', 'https://b'],
  )
})
