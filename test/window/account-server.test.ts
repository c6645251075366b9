import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { type TestContext, test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { dataFolder, type Running, startApplication } from './application.ts'

/** A way to a server that can be made to hang: what is asked then is never answered. */
async function network(t: TestContext, origin: string) {
  const { port } = new URL(origin)
  const state = { hangs: false, origin: '' }
  const clients = new Set<Socket>()
  const way = createServer(client => {
    clients.add(client)
    const server = connect(Number(port), '127.0.0.1')
    client.on('data', data => state.hangs || server.write(data))
    server.on('data', data => client.write(data))
    for (const socket of [client, server])
      socket
        .on('error', () => {})
        .on('close', () => {
          client.destroy()
          server.destroy()
        })
  }).listen(0, '127.0.0.1')
  await once(way, 'listening')
  t.after(() => {
    way.close()
    for (const client of clients) client.destroy()
  })
  state.origin = `http://127.0.0.1:${(way.address() as AddressInfo).port}`
  return state
}

const signedIn = ({ page }: Running) => page.locator('#header-account').getByText(DEMO_USER.nickname).waitFor()

test('an account server that hangs holds nobody up, and one that ends the session says so', async t => {
  // No question is ever given up here: whoever waits for its answer waits for good.
  const { timeout } = AbortSignal
  t.mock.method(AbortSignal, 'timeout', (time: number) => timeout.call(AbortSignal, time * 100))
  const services = await startServices()
  t.after(services.stop)
  const server = await network(t, services.origin)
  const folder = dataFolder(t)
  const first = (await startApplication({ folder, server: server.origin }))!
  await signIn(first.page)
  await signedIn(first)

  server.hangs = true
  const { page } = first
  await page.click('[data-creator=creation-new]')
  await page.fill('textarea.script', '主花一支就够')
  await page.click('[data-route=tasks]')
  await page.getByRole('heading', { name: '我的作品' }).waitFor()
  await page.click('#header-account')
  await page.getByRole('heading', { name: '账号与设置' }).waitFor()
  await page.click('[data-route=ai]')
  await page.click('[data-creator=autopilot-new]')
  await page.getByRole('textbox', { name: '创作主题' }).fill('怎么挑花')
  await page.keyboard.press('Escape')
  await first.quit()
  await first.ended
  const second = (await startApplication({ folder, server: server.origin }))!
  await signedIn(second)
  await second.page.click('[data-creator=creation-open]')

  server.hangs = false
  const { status } = await fetch(`${services.origin}/api/auth/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ username: DEMO_USER.email, password: DEMO_USER.password, confirm_switch: true }),
  })
  assert.equal(status, 200, 'another device takes over')
  await second.page.evaluate(() => dispatchEvent(new Event('focus')))
  await second.page.locator('.login').getByText('账号已在其他设备登录或会话已失效，请重新登录').waitFor()
  await signIn(second.page)
  await second.page.click('#app-confirm-button-1')
  await signedIn(second)
  await second.quit()
  await second.ended
})
