import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openBrowser } from './browser.ts'

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page
const faults: string[] = []

before(async () => {
  stage = await openBrowser('test/page/whole-page.ts')
  page = await stage.browser.newPage({ viewport: { width: 960, height: 680 } })
  page.on('pageerror', error => faults.push(error.message))
  await page.goto(`${stage.url}?pace=0`)
  await page.click('[data-route=tasks]')
})
after(() => stage.close())

/** Chooses from what can be done with the shown work. */
const press = async (name: string) => {
  await page.click('[aria-label=更多操作]')
  await page.click(`[role=menuitem]:text-is("${name}")`)
}
const shown = (title: string) => page.waitForSelector(`.stage h2:text("${title}")`)
const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)

test('a work is played, exported and followed back to its creation', async () => {
  await shown('郁金香为什么一到家就弯腰')
  await page.click('.works li:has-text("别把花") button')
  await shown('别把花放在果盘旁边')
  await page.waitForFunction(() => document.querySelector('video')!.readyState > 1)
  await page.click('[aria-label=播放预览]')
  await page.waitForFunction(() => document.querySelector('video')!.currentTime > 0.1)

  await page.evaluate(() => fake.next('exportBundle', { refuse: { message: '磁盘空间不足' } }))
  await press('导出完整文件')
  await message('磁盘空间不足')
  await press('导出完整文件')
  await message('检查报告已导出')
  const asked = await page.evaluate(() => fake.calls.findLast(({ name }) => name === 'exportBundle')!.args[0])
  assert.equal((asked as { title: string }).title, '别把花放在果盘旁边')

  await press('打开创作')
  await page.waitForSelector('h1:has-text("别把花放在果盘旁边")')
  await page.click('[data-creator=works]')
  await shown('别把花放在果盘旁边')
})

test('a deleted work leaves the list, and its creation can save it again', async () => {
  await press('删除作品')
  await page.click('#app-confirm-button-0')
  await shown('别把花放在果盘旁边')
  await press('删除作品')
  await page.click('#app-confirm-button-1')
  await message('作品已删除')
  await shown('郁金香为什么一到家就弯腰')
  await press('删除作品')
  await page.click('#app-confirm-button-1')
  await page.click('.ui-empty [data-route=ai]')

  await page.click('[data-creator=creation-open]:has-text("别把花")')
  await page.click('[data-creator=save-work]')
  await shown('别把花放在果盘旁边')
})

test('nothing failed on the way', () => assert.deepEqual(faults, []))
