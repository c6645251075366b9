import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { removeFolder } from '../../../test/remove-folder.ts'
import { until } from '../../../test/until.ts'
import { AccountBrowser } from './account-browser.ts'
import { Browser } from './browser.ts'
import { PAGE_WENT_ON } from './platform-window.ts'

const scripts = () => `({
  read: name => globalThis[name],
  go: url => { location.href = url },
  popup: url => { popup = window.open(url, '_blank') },
  fileInput: ({ selector }) => document.querySelector('upload-box').shadowRoot.querySelector(selector),
  fail: () => { throw new TypeError('发布按钮没有出现') },
  never: () => new Promise(() => {}),
  hang: time => void setTimeout(() => { for (const end = Date.now() + time; Date.now() < end; ); }),
  count: async () => { await 0; return globalThis.counted = (globalThis.counted ?? 0) + 1 },
})`

const PAGE = `<!doctype html><title>Creator</title><body>
  <input id=field autofocus><upload-box></upload-box>
  <script>
    birth = Math.random(), frames = 0, keys = []
    const paint = () => { frames++; requestAnimationFrame(paint) }
    paint()
    field.focus()
    addEventListener('keydown', event => keys.push(event.isTrusted + event.key))
    addEventListener('input', () => { written = field.value })
    const root = document.querySelector('upload-box').attachShadow({ mode: 'open' })
    root.innerHTML = '<input type=file hidden>'
    root.addEventListener('change', event => { chosen = event.target.files[0].name })
    console.info('ready')
  </script>`

async function site(t: TestContext, more: RequestListener = () => {}) {
  const asked: string[] = []
  const server = createServer((request, response) => {
    const { host, cookie = '' } = request.headers
    asked.push(`${host}${request.url} ${cookie}`.trim())
    more(request, response)
    if (!response.headersSent) response.setHeader('content-type', 'text/html').end(PAGE)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'))
  const { port } = server.address() as AddressInfo
  const args = [`--host-resolver-rules=MAP *.test 127.0.0.1:${port}, MAP * ~NOTFOUND`]
  const browsers: AccountBrowser[] = []
  t.after(async () => {
    await Promise.all(browsers.map(browser => browser.end()))
    server.close()
    server.closeAllConnections()
    await removeFolder(folder)
  })
  const browser = (name: string, ...more: string[]) => {
    const made = new AccountBrowser({ profile: join(folder, name), headless: true, args: [...args, ...more], scripts })
    browsers.push(made)
    return made
  }
  return { asked, folder, browser }
}

const HOME = 'http://creator.test/'
const unseen = { shown: false, trusts: (url: string) => url.startsWith(HOME) }

test('a login stays when its browser ends, belongs to one account, and goes with the profile', async t => {
  const { asked, folder, browser } = await site(t, ({ url }, response) => {
    const [, name] = /login=(\w+)/.exec(url!) ?? []
    if (name) response.setHeader('set-cookie', `login=${name}; Max-Age=9999; HttpOnly`)
  })
  const [a, b] = [browser('a'), browser('b')]
  const logIn = async (account: AccountBrowser, index: number) => {
    const url = `${HOME}?login=${index}`
    await (await account.open(url, unseen)).navigate(url)
  }
  await Promise.all([a, b].map(logIn))
  await Promise.all([a.end(), b.end()])
  asked.length = 0
  for (const account of [a, b]) await (await account.open(HOME, unseen)).navigate(HOME)
  assert.deepEqual(
    asked.filter(line => !line.includes('favicon')),
    ['creator.test/ login=0', 'creator.test/ login=1'],
  )
  await a.clear()
  assert.ok(!existsSync(join(folder, 'a')) && existsSync(join(folder, 'b')))
})

test('an unseen window paints, takes input and files, and is shown with the same document', async t => {
  const { folder, browser } = await site(t)
  const window = await browser('a').open(HOME, unseen)
  const lines: string[] = []
  window.on('info', line => lines.push(line))
  await window.navigate(HOME)
  const read = (name: string) => window.call('read', name)
  const [birth, before] = [await read('birth'), Number(await read('frames'))]
  await until('twenty pictures', async () => Number(await read('frames')) > before + 20)
  await window.point('click', 30, 20)
  await window.type('春日')
  await window.press('Enter')
  assert.equal(await read('written'), '春日')
  assert.deepEqual(await read('keys'), ['trueEnter'])
  const film = join(folder, '成片.mp4')
  writeFileSync(film, 'film')
  await window.setFile('input', film)
  assert.equal(await until('the file', () => read('chosen')), '成片.mp4')
  assert.equal((await window.picture(320)).readUInt16BE(0), 0xffd8)
  assert.deepEqual(lines, ['ready'])
  await assert.rejects(window.call('fail'), { message: '发布按钮没有出现' })

  await window.show()
  assert.equal(await read('birth'), birth)
  await window.sound(true)
  await window.close()
  await assert.rejects(window.call('read', 'birth'))
})

test('where extensions are forbidden, windows open all the same', async t => {
  const window = await (await site(t)).browser('a', '--disable-extensions').open(HOME, unseen)
  await window.sound(false)
  await window.navigate(HOME)
  assert.equal(window.url, HOME)
})

test('a script for one document never reaches the next, one address is loaded once, and no wait is without end', async t => {
  const { asked, browser } = await site(t)
  const window = await browser('a').open(HOME, unseen)
  await Promise.all([window.navigate(HOME), window.navigate(HOME)])
  assert.equal(asked.filter(line => line === 'creator.test/').length, 1)
  await assert.rejects(window.call('never', 0, { limit: 100 }), { code: 'PLATFORM_ACCOUNT_PROBE_TIMEOUT' })
  assert.deepEqual(await Promise.all([window.call('count'), window.call('count')]), [1, 1])
  const late = window.call('never')
  await Promise.all([assert.rejects(late, { code: PAGE_WENT_ON }), window.navigate(`${HOME}next`)])
  assert.equal(window.url, `${HOME}next`)
  const both = [window.navigate(`${HOME}a`), window.navigate(`${HOME}b`)]
  await Promise.all(both)
  assert.equal(window.url, `${HOME}b`)
  await window.call('hang', 7000)
  await sleep(200)
  await assert.rejects(window.type('春日'), { code: 'PLATFORM_ACCOUNT_PROBE_TIMEOUT' })
})

test('pages and their popups stay with the platform; foreign sites never hear of them', async t => {
  const { asked, browser } = await site(t)
  const window = await browser('a').open(HOME, unseen)
  await window.navigate(HOME)
  await window.call('popup', `${HOME}help`)
  const help = await until('a popup', () => [...window.popups][0])
  assert.equal(help.root, window)
  await until('its page', () => help.url === `${HOME}help`)
  await window.call('popup', 'http://elsewhere.test/')
  await until('the other popup is gone', () => window.popups.size === 1)
  await window.call('go', 'http://elsewhere.test/')
  assert.equal(await window.call('read', 'birth').then(Boolean), true)
  assert.equal(window.url, HOME)
  assert.ok(!asked.some(line => line.includes('elsewhere')))
  await window.close()
  assert.ok(help.closed)
})

test('a request carries the login, tells a redirect, and takes no more than it may', async t => {
  const { asked, browser } = await site(t, ({ url }, response) => {
    if (url === '/login') response.setHeader('set-cookie', 'login=secret; Max-Age=999; HttpOnly; SameSite=Strict')
    if (url === '/posts') response.setHeader('content-type', 'application/json').end('{"posts":3}')
    if (url === '/moved') response.writeHead(302, { location: '/login?expired' }).end()
    if (url === '/large') response.end(Buffer.alloc(3 << 20))
    if (url === '/late') response.flushHeaders()
  })
  const account = browser('a')
  await (await account.open(`${HOME}login`, unseen)).navigate(`${HOME}login`)
  const answer = await account.request(`${HOME}posts`)
  assert.deepEqual([answer.status, answer.type, answer.body.toString()], [200, 'application/json', '{"posts":3}'])
  assert.ok(asked.includes('creator.test/posts login=secret'))
  const moved = await account.request(`${HOME}moved`)
  assert.deepEqual([moved.status, moved.location], [302, '/login?expired'])
  assert.ok(!asked.some(line => line.includes('expired')))
  await assert.rejects(account.request(`${HOME}large`), /too large/)
  await assert.rejects(account.request(`${HOME}late`, { signal: AbortSignal.timeout(300) }))
})

test('a page that has crashed counts as closed, and whoever waits for it hears so', async t => {
  const { browser } = await site(t)
  const window = await browser('one').open(HOME, unseen)
  await window.navigate(HOME)
  const waiting = assert.rejects(window.call('never', undefined, { limit: 30_000 }), /平台窗口已关闭/)
  window.navigate('chrome://crash').catch(() => {})
  await once(window, 'closed')
  await waiting
})

test('a window closes though its browser has forgotten that it was asked', async t => {
  const { browser } = await site(t)
  const window = await browser('a').open(HOME, unseen)
  t.mock.method(Browser.prototype, 'closePage', async () => {}, { times: 1 })
  window.close()
  await until('the window is closed', () => window.closed)
})
