import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openBrowser } from './browser.ts'
import { demoMedia } from './demo-media.ts'
import type { Turn } from './fake-host.ts'
import type { Parts } from './shell.ts'

declare const parts: Parts

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page

before(async () => {
  stage = await openBrowser('test/page/shell.ts')
})
after(() => stage.close())
beforeEach(async () => {
  await page?.close()
  page = await (await stage.browser.newContext()).newPage()
})

const phase = (name: string) => page.waitForSelector(`body[data-startup=${name}]`)
const open = async (next: Record<string, Turn> = {}) => {
  await page.goto(`${stage.url}?next=${encodeURIComponent(JSON.stringify(next))}`)
}
const started = async () => {
  await open()
  await phase('ready')
}
const text = (selector: string) => page.locator(selector).textContent()

test('the project that was open last is open again after a restart', async () => {
  await started()
  assert.equal(await text('#workspace-scope'), '春季上新')
  await page.evaluate(() => {
    parts.shell.projectId = 'tea'
    return parts.refresh()
  })
  await page.reload()
  await phase('ready')
  assert.equal(await text('#workspace-scope'), '茶室日常')
})

test('a start that fails says so and can be tried again', async () => {
  await open({ resources: { refuse: { message: '内置音色资源校验失败' } } })
  await phase('error')
  assert.equal(await text('#startup-message'), '本机资源准备失败，请重新启动客户端')
  assert.equal(await page.evaluate(() => parts.startProduct()), true)
  await phase('ready')
})

test('without its bridge the page does not pretend that somebody is signed in', async () => {
  await page.goto(`${stage.url}?alone`)
  await phase('error')
  assert.equal(await text('#startup-message'), '本机资源准备失败，请重新启动客户端')
})

test('an answer that comes after the start has given up changes nothing', async () => {
  await page.clock.install()
  await open({ taskSnapshot: { hold: true } })
  await page.waitForFunction(() => fake.calls.some(({ name }) => name === 'taskSnapshot'))
  await page.clock.fastForward(20_000)
  await phase('error')
  assert.equal(await text('#startup-message'), '连接服务超时，请稍后重试')
  await page.evaluate(() => fake.release('taskSnapshot'))
  await page.clock.runFor(1000)
  assert.equal(await page.getAttribute('body', 'data-startup'), 'error')
})

test('who is not signed in any more sees the login page at once, and why', async () => {
  await started()
  await page.evaluate(async () => {
    const account = await fake.creatorHost.account()
    fake.setAccount({ ...account, loggedIn: false, user: null })
  })
  assert.equal(await text('#content'), '登录')
  const { data, projectId, sessionEnded } = await page.evaluate(() => parts.shell)
  assert.deepEqual([data.projects, projectId, sessionEnded], [[], '', true])
})

test('an account server that does not answer holds up neither the start nor a click', async () => {
  await open({ account: { hold: true } })
  await phase('ready')
  assert.equal(await text('#header-account'), '林林小满')
  const ran = await page.evaluate(async () => {
    const ran: number[] = []
    fake.next('account', { hold: true })
    const first = parts.run(async () => ran.push(1))
    await parts.run(async () => ran.push(2))
    await first
    await parts.run(async () => ran.push(3))
    return ran
  })
  assert.deepEqual(ran, [1, 3])
})

test('a failed operation tells why, in the way that fits it', async () => {
  await started()
  const fail = (failure: object) => page.evaluate(failure => parts.run(() => Promise.reject(failure)), failure)
  await fail({ message: '素材仍在理解中，请完成后再删除' })
  assert.equal(await text('#status'), '操作失败：素材仍在理解中，请完成后再删除')

  await page.evaluate(() => parts.failureTakers.push(({ code }) => code === 'INSUFFICIENT_BALANCE'))
  await fail({ message: '积分不足', code: 'INSUFFICIENT_BALANCE' })
  assert.equal(await text('#status'), '操作失败：素材仍在理解中，请完成后再删除', 'somebody else has shown it')

  await fail({ message: '登录已失效', status: 401 })
  assert.equal(await text('#content'), '11', 'the account is still signed in')
  await page.evaluate(async () =>
    fake.setAccount({ ...(await fake.creatorHost.account()), loggedIn: false, user: null }, false),
  )
  await fail({ message: '登录已失效', status: 401 })
  assert.equal(await text('#content'), '登录')
})

test('unsaved work is told of until it is saved, and keeps the window open', async () => {
  await started()
  const mayClose = () => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })))
  const notice = page.getByRole('alert')
  const before = await page.evaluate(async () => {
    for (const _ of [1, 2]) fake.next('saveState', { refuse: { message: '磁盘空间不足' } })
    parts.vocaretLocal.state.projects[0]!.name += '新'
    await parts.vocaretLocal.persist().catch(() => {})
    return fake.calls.length
  })
  assert.match((await notice.textContent())!, /更改尚未保存到本机：磁盘空间不足/)
  await notice.getByRole('button').click()
  await page.waitForFunction(before => fake.calls.slice(before).some(({ name }) => name === 'saveState'), before)
  assert.equal(await notice.count(), 1)
  await page.evaluate(() => void parts.kestoConfirm()) // shuts off all that is outside of it
  await notice.getByRole('button').click()
  await notice.waitFor({ state: 'detached' })

  const changeWhile = (isFull: boolean) =>
    page.evaluate(isFull => {
      fake.failClosing(isFull)
      parts.vocaretLocal.state.projects[0]!.name += '新'
    }, isFull)
  await changeWhile(true)
  assert.equal(await mayClose(), false)
  await notice.waitFor()
  await changeWhile(false)
  assert.equal(await mayClose(), true)

  await changeWhile(true)
  assert.equal(await mayClose(), false)
  await notice.getByRole('button', { name: '不保存并关闭' }).click()
  assert.equal(await mayClose(), true, 'it stays open for as long as the user wants')
})

test('on a web site the page can be looked around in, with videos of this browser', async () => {
  await page.goto(`${stage.url.replace('127.0.0.1', 'demo.localhost')}?alone`)
  await phase('ready')
  assert.equal(await text('#header-account'), '苏苏晴')
  const media = await demoMedia()
  const chooser = page.waitForEvent('filechooser')
  const answer = page.evaluate(() => parts.kesto.importAssets(parts.shell.projectId))
  await (await chooser).setFiles(['xiaoman.mp4', 'vase.jpg', 'trim.mp4'].map(name => join(media, name)))
  const { imported, skipped, materials } = await answer
  assert.deepEqual([imported, skipped, materials[0]!.title, materials[0]!.width], [2, 1, 'xiaoman', 540])
  await assert.rejects(
    page.evaluate(() => parts.kesto.deleteProject(parts.shell.projectId)),
    /请在最新版客户端中清理本地文件/,
  )
})
