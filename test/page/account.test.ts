import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage({ viewport: { width: 960, height: 680 }, reducedMotion: 'reduce' })
  page = await whole.start()
  await page.click('#header-account')
})
after(() => whole.close())

const chosenTab = () => page.textContent('[aria-selected=true]')
const hint = () => page.textContent('[role=tooltip]')

test('a new name whose answer was lost is looked for, not sent again', async () => {
  await page.click('[data-action=account-nickname-open]')
  await page.fill('dialog input', '满满')
  await page.evaluate(() => fake.next('accountNickname', { lost: true }))
  await page.keyboard.press('Enter')
  await page.waitForSelector('#status:has-text("昵称已保存")')
  assert.equal(await page.locator('dialog').count(), 0)
  assert.equal(await page.evaluate(() => fake.calls.filter(({ name }) => name === 'accountNickname').length), 1)

  await page.click('[data-action=account-nickname-open]')
  await page.fill('dialog input', '小满')
  await page.evaluate(() =>
    fake.next('accountNickname', { refuse: { status: 400, message: '昵称每天最多修改 2 次（HTTP 400）' } }),
  )
  await page.keyboard.press('Enter')
  await page.waitForSelector('dialog [role=alert]:text-is("昵称每天最多修改 2 次")')
  assert.equal(await page.getAttribute('dialog input:focus', 'aria-invalid'), 'true')
  await page.keyboard.press('Escape')
})

test('the page is read by chapters, and found again where it was left', async () => {
  await page.click('[role=tab]:has-text("关于与更新")')
  assert.equal(await page.locator('text=云帆星图官网').isVisible(), true)
  assert.equal(await chosenTab(), '关于与更新')
  await page.mouse.move(500, 400)
  await page.mouse.wheel(0, -5000)
  await page.waitForSelector('[aria-selected=true]:has-text("账号信息")')
  await page.focus('[aria-selected=true]')
  await page.keyboard.press('ArrowLeft')
  assert.equal(await chosenTab(), '关于与更新', 'round the end')
  await page.click('[data-route=ai]')
  await page.waitForSelector('.chapters', { state: 'detached' })
  await page.click('#header-account')
  await page.waitForSelector('[aria-selected=true]:has-text("关于与更新")')
  assert.ok(await page.evaluate(() => document.querySelector('.chapters')!.scrollTop > 0))
})

test('a paid button says what it costs before it is pressed', async () => {
  await page.click('[data-route=tasks]')
  await page.hover('[data-action=publish-ai-current]')
  assert.match((await hint())!, /文案每次 \d+ 积分.*积分按实际调用结算/s)
  await page.dispatchEvent('video', 'resize', { bubbles: false }) // as when one has loaded
  assert.equal(await page.locator('[role=tooltip]').count(), 1)
  await page.keyboard.press('Escape')
  assert.equal(await page.locator('[role=tooltip]').count(), 0)
})

test('new work waits for the pack of models, and nothing else does', async () => {
  const press = (text: string) => page.click(`.cover button:text-is("${text}")`)
  await page.evaluate(() => {
    Object.assign(fake.local, { hardwareState: 'supported', preparationRequired: true })
    Object.assign(fake.local.resources.bundle, { loaded: 10.6e9, progress: 0.42 })
    window.vocaretLive.resources.routing = fake.local
  })
  await page.click('[data-route=ai]')
  await page.waitForSelector('.cover :text("正在下载，10.6 GB / 25.3 GB")')
  assert.equal(await page.evaluate(() => document.querySelector<HTMLElement>('#content')!.inert), true)
  await press('暂停准备')
  await page.waitForSelector('.cover :text("已暂停，继续时从 10.6 GB 处接着下载")')
  await page.click('[data-route=tasks]')
  await page.waitForSelector('.cover', { state: 'detached' })
  await page.click('[data-route=ai]')
  await press('下载并安装')
  await page.waitForSelector('.cover :text("正在下载")')

  await page.evaluate(() => {
    Object.assign(fake.local, { preparationRequired: false })
    Object.assign(fake.local.resources, { operation: null })
    Object.assign(fake.local.resources.bundle, { complete: true, enabled: true, status: 'ready' })
  })
  await page.waitForSelector('#status:has-text("创作资源已就绪")')
  assert.equal(await page.locator('.cover').count(), 0)
  assert.equal(await page.evaluate(() => document.querySelector<HTMLElement>('#content')!.inert), false)
})
