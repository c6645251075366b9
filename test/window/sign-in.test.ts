import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { blockSaves, dataFolder, type Running, startApplication } from './application.ts'

test('a user signs in, and is still signed in after the next start', async t => {
  const folder = dataFolder(t)
  const services = await startServices()
  t.after(services.stop)
  const signIn = async ({ page }: Running, password: string) => {
    await page.getByLabel('邮箱').fill(DEMO_USER.email)
    await page.getByLabel('密码', { exact: true }).fill(password)
    await page.getByRole('checkbox').check()
    await page.getByRole('button', { name: '登录并开始创作' }).click()
  }
  const name = ({ page }: Running) => page.locator('#header-account').getByText(DEMO_USER.nickname)

  const first = (await startApplication({ folder, server: services.origin }))!
  await signIn(first, 'something else')
  await first.page.getByText('邮箱或密码有误').waitFor()
  await signIn(first, DEMO_USER.password)
  await name(first).waitFor()

  // A disk that takes no more: the window stays until the page's state is safe.
  const letThrough = blockSaves(folder)
  await first.page.evaluate(() => void (window.vocaretLocal.state.projects[0]!.name += '新'))
  assert.equal(await first.quit(), false)
  await first.page.getByText('更改尚未保存到本机').waitFor()
  letThrough()
  assert.equal(await first.quit(), true)
  await first.ended
  assert.ok(JSON.parse(readFileSync(join(folder, 'Library', 'frontend-state.json'), 'utf8')).projects.length)

  const second = (await startApplication({ folder, server: services.origin }))!
  await name(second).waitFor()
  await second.quit()
  await second.ended
})

test('without the account server the application says so and can be closed', async t => {
  const application = (await startApplication({ folder: dataFolder(t), server: 'http://127.0.0.1:9' }))!
  const { page } = application
  await page.getByLabel('邮箱').fill(DEMO_USER.email)
  await page.getByLabel('密码', { exact: true }).fill(DEMO_USER.password)
  await page.getByRole('checkbox').check()
  await page.getByRole('button', { name: '登录并开始创作' }).click()
  await page.getByText('网络').first().waitFor()
  await application.quit()
  await application.ended
})
