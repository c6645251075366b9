import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { Response } from 'undici'
import { startServices } from '../../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../../dev/stand-ins/account/store.ts'
import { testStorage } from '../../../dev/stand-ins/account/test-storage.ts'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { until } from '../../../test/until.ts'
import type { HttpCall } from '../base/http.ts'
import { Account } from './account.ts'
import { BINARY_TRANSPORT, TRANSPORT } from './wire.ts'

const { email, password } = DEMO_USER

function profile(t: test.TestContext) {
  const directory = mkdtempSync(join(tmpdir(), 'account-'))
  t.after(() => rmSync(directory, { recursive: true, force: true }))
  return { directory, storage: testStorage(directory) }
}

/** An account whose server answers each call when the test says so. */
async function slowServer(t: test.TestContext) {
  const { directory, storage } = profile(t)
  const waiting: { url: string; call: HttpCall; answer(content: unknown, status?: number): void }[] = []
  const account = new Account(directory, storage, 'http://server', (url, call) => {
    return new Promise(resolve => {
      const answer = (content: unknown, status = 200) => resolve(Response.json(content, { status }))
      waiting.push({ url: url.slice('http://server'.length), call, answer })
    })
  })
  account.token = 'token'
  account.user = { id: 'one' }
  const take = async (endpoint: string) => {
    await until(endpoint, () => waiting.some(({ url }) => url === endpoint))
    return waiting.splice(
      waiting.findIndex(({ url }) => url === endpoint),
      1,
    )[0]!
  }
  const reply = async (endpoint: string, content: unknown, status?: number) =>
    (await take(endpoint)).answer(content, status)
  return { account, take, reply, waiting }
}

const PRICES = '/api/products/talking-video/creation-prices'

const session = (balance: number) => ({
  product_id: 'talking-video',
  user: { id: 'one' },
  wallets: [{ product_id: 'talking-video', balance }],
})

test('a session outlives the process, its token never in the clear', async t => {
  const { origin, stop } = await startServices()
  t.after(stop)
  const { directory, storage } = profile(t)
  const account = new Account(directory, storage, origin)
  const snapshot = await account.login(` ${email} `, password)
  assert.deepEqual([snapshot.loggedIn, snapshot.balance, snapshot.user?.nickname], [true, 5000, '小岚'])
  const file = join(directory, 'account.json')
  assert.ok(!readFileSync(file, 'utf8').includes(account.token))
  if (process.platform !== 'win32') assert.equal(statSync(file).mode & 0o777, 0o600)

  const later = new Account(directory, storage, origin)
  assert.deepEqual([later.device, later.user?.id], [account.device, account.user?.id])
  assert.equal((await later.refresh()).balance, 5000)
  await later.logout()
  assert.deepEqual([later.token, later.user, new Account(directory, storage, origin).token], ['', null, ''])
  await assert.rejects(later.request('/api/auth/me'), { status: 401, message: '请先登录岚音口播' })
})

test('a second device takes the session over only when the user confirms it', async t => {
  const { origin, stop } = await startServices()
  t.after(stop)
  const [one, two] = [profile(t), profile(t)].map(
    ({ directory, storage }) => new Account(directory, storage, origin),
  ) as [Account, Account]
  await assert.rejects(one.login(email, 'wrong'), { code: 'INVALID_CREDENTIALS' })
  await one.login(email, password)
  await one.login(email, password) // the same device goes on from its own session
  await assert.rejects(two.login(email, password), { code: 'CONFIRM_SWITCH' })
  await two.login(email, password, true)
  const told: boolean[] = []
  one.onChanged = ({ loggedIn }) => told.push(loggedIn)
  await assert.rejects(one.refresh(), { status: 401 })
  assert.deepEqual([one.token, told, two.token !== ''], ['', [false], true])
})

test('a saved session that can not be decrypted asks for a new login', async t => {
  const { directory, storage } = profile(t)
  writeFileSync(
    join(directory, 'account.json'),
    JSON.stringify({ device: 'd', user: { id: 'x' }, token_cipher: 'AAAA' }),
  )
  const account = new Account(directory, storage, 'http://server')
  const { loggedIn, user, credentialStorage } = account.public()
  assert.deepEqual([loggedIn, user, credentialStorage.locked, account.device], [false, null, true, 'd'])
})

test('a device keeps its name when its file is damaged, and nothing is written over one that is in use', async t => {
  const { directory, storage } = profile(t)
  const file = join(directory, 'account.json')
  writeFileSync(file, '{"device":"d')
  const open = () => new Account(directory, storage, 'http://server', undefined, () => 'd')
  assert.equal(open().device, 'd')
  rmSync(file)
  mkdirSync(file)
  assert.throws(open, /本机账号记录暂时无法读取/)
})

test('an answer that belongs to an older session changes nothing', async t => {
  const { account, take, reply } = await slowServer(t)
  const old = account.request('/api/auth/me')
  const same = account.guard('账号已变化')
  same()
  const login = account.login('someone', 'password')
  await reply('/api/auth/me', { message: 'gone' }, 401)
  await assert.rejects(old, { status: 401 })
  assert.equal(account.token, 'token')
  assert.throws(same, { message: '账号已变化' })

  const { call, answer } = await take('/api/auth/login')
  assert.equal(JSON.parse(String(call.body)).resume_token, 'token')
  const logout = account.logout()
  await reply('/api/auth/logout', {})
  await logout
  answer({ token: 'new', user: { id: 'someone' } })
  await assert.rejects(login, { message: '账号已变化，请重新登录' })
  assert.equal(account.token, '')
})

test('of overlapping reads, the one that was started last tells the balance', async t => {
  const { account, take, reply } = await slowServer(t)
  const first = account.refresh()
  const early = await take('/api/auth/me')
  const later = account.refreshBalance()
  await reply('/api/auth/me', session(7))
  await later
  early.answer(session(99))
  await reply(PRICES, { version: 1, rules: [] })
  await reply('/api/vocaret/account', {})
  assert.equal((await first).balance, 7)
})

test("the account's own prices of standard talk replace the catalogue's", async t => {
  const { account, reply } = await slowServer(t)
  const refresh = account.refresh()
  const rules = ['TALK_720', 'TALK_2K', 'SCRIPT'].map(capability => ({ capability, credits: 9, quantity: 3 }))
  await reply('/api/auth/me', session(1))
  await reply(PRICES, { version: 2, rules })
  await reply('/api/vocaret/account', { cloud_standard_prices: [{ resolution: '768P', credits: 4, version: 8 }] })
  const shown = (await refresh).pricing.map(({ credits, quantity, configured }) => [credits, quantity, configured])
  assert.deepEqual(shown, [
    [4, 1, true],
    [9, 3, false],
    [9, 3, undefined],
  ])
})

test('a refusal carries what the page needs, and never an error page', async t => {
  const { account, reply } = await slowServer(t)
  const poor = { code: 'INSUFFICIENT_BALANCE', balance: 1, required: 5 }
  const cases: [object, object][] = [
    [
      { message: '积分不足', ...poor },
      { message: '积分不足', ...poor },
    ],
    [
      { message: '<html>', retry_after: 0 },
      { message: '账号服务暂不可用，请稍后重试', retryAfter: 1 },
    ],
    [{ retry_after: 5000 }, { retryAfter: 900 }],
    [{ retry_after: 1.5 }, { retryAfter: undefined }],
  ]
  for (const [body, expected] of cases) {
    const call = account.request(TRANSPORT, { method: 'GET' })
    await reply(TRANSPORT, body, 402)
    await assert.rejects(call, { status: 402, ...expected })
  }
})

test('model answers come back as bytes, and only uploads that the service takes are sent', async t => {
  const { account, reply, waiting } = await slowServer(t)
  const task = `/api/vocaret/avatar/tasks/${'a'.repeat(32)}`
  const endpoints: [string, boolean][] = [
    [`${task}/result`, true],
    [task, false],
  ]
  for (const [endpoint, bytes] of endpoints) {
    const call = account.request(endpoint)
    await reply(endpoint, { ok: 1 })
    assert.equal(Buffer.isBuffer(await call), bytes)
  }
  const upload = { path: '/musetalk/tasks', method: 'POST', operation_key: 'o', request_key: 'r', content_type: 'x' }
  const tooLarge = Buffer.alloc(130 * 1024 * 1024 + 1)
  for (const wrong of [{ bytes: tooLarge }, { method: 'GET' }, { path: '/other' }]) {
    const call = account.request(BINARY_TRANSPORT, { bytes: Buffer.alloc(1), ...upload, ...wrong })
    await assert.rejects(call, { message: '口播上传数据无效' })
  }
  assert.equal(waiting.length, 0)
})

test('a connection lost before or within an answer is no answer', async t => {
  const { account, fault } = await openWorkshop(t)
  const lost = { message: '暂时无法连接账号服务，请检查网络后重试' }
  await fault({ endpoint: '/api/auth/me', how: 'drop' })
  await assert.rejects(account.request('/api/auth/me'), lost)

  const { directory, storage } = profile(t)
  const broken = new ReadableStream({ start: stream => stream.error(new Error('reset')) })
  const cut = new Account(directory, storage, 'http://server', async () => new Response(broken))
  await assert.rejects(cut.request('/api/auth/forgot', {}, false), lost)
})

test('an order ends by the clock of the server', async t => {
  const { directory, storage } = profile(t)
  const minutes = (count: number) => Date.now() + count * 60_000
  const order = { id: '1', status: 'PENDING', expires_at: minutes(0) }
  const headers = { date: new Date(minutes(-15)).toUTCString() } // this machine is fast
  const account = new Account(directory, storage, 'http://server', async () => Response.json(order, { headers }))
  account.token = 'token'
  const { expires_at } = await account.paymentStatus({ channel: 'wechat', id: '1' })
  assert.ok(Math.abs(expires_at! - minutes(15)) < 5000)
})

test('a payment that is answered with nothing has failed', async t => {
  const { account, reply } = await slowServer(t)
  const failed = { message: '账号服务暂不可用，请稍后重试' }
  const config = assert.rejects(account.paymentConfig(), failed)
  await reply('/api/payments/wechat/config?product_id=talking-video', { enabled: true, packs: [] })
  await reply('/api/payments/alipay/config?product_id=talking-video', null)
  await config
  const status = assert.rejects(account.paymentStatus({ channel: 'alipay', id: '1' }), failed)
  await reply('/api/payments/alipay/orders/1', null)
  await status
})

test('the balance is shown while paid work is being submitted, and when that is done', async t => {
  const { account, take, waiting } = await slowServer(t)
  const shown: (number | null)[] = []
  account.onChanged = ({ balance }) => shown.push(balance)
  const showing = (balance: number) =>
    until(`${balance} credits`, () => {
      for (const { answer } of waiting.splice(0)) answer(session(balance))
      return shown.at(-1) === balance
    })
  const submission = account.request(TRANSPORT, { method: 'POST' })
  const { answer } = await take(TRANSPORT)
  await showing(4000)
  answer({})
  await submission
  await showing(3990)
})
