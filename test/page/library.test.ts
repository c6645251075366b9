import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage()
  page = await whole.start()
  await page.click('[data-route=assets]')
})
after(() => whole.close())

const go = (tab: string) => page.click(`[data-action=sound-tab][data-id=${tab}]`)
const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)

test("a look of subtitles becomes the user's own, and unsaved changes outlive a look around", async () => {
  await go('captions')
  await page.selectOption('#template-glow', '4', { force: true })
  await page.fill('#template-name', '花间小铺')
  await go('voices')
  await go('captions')
  assert.deepEqual(
    [await page.inputValue('#template-name'), await page.inputValue('#template-glow')],
    ['花间小铺', '4'],
  )
  await page.click('[data-action=caption-template-save]')
  await message('字幕模板已保存')
  const own = page.locator('.captions [aria-pressed=true]')
  assert.match((await own.textContent())!, /花间小铺\s*我的模板/)
  await page.click('[data-action=caption-template-remove]')
  await message('字幕模板已删除')
  assert.equal(await page.locator('[data-id^=custom-]').count(), 0)
})

test('sounds are found by what they are called and what they are made from', async () => {
  await go('sfx')
  const names = () => page.locator('.sounds b').allTextContents()
  await page.fill('[aria-label=搜索音效]', 'PAGE/')
  assert.deepEqual(await names(), ['翻页'])
  await page.fill('[aria-label=搜索音效]', '没有')
  await page.waitForSelector('text=没有匹配的音效')
  await page.fill('[aria-label=搜索音效]', '')
  await page.selectOption('[aria-label=音效分类]', '提示', { force: true })
  assert.deepEqual(await names(), ['轻点', '水滴'])
})

test('music that costs more by now is not ordered', async () => {
  await go('bgm')
  await page.fill('#music-name', '花市清晨')
  const order = await page.waitForSelector('[data-action=music-generate]:enabled')
  await order.evaluate(button => {
    const account = fake.account()
    fake.setAccount({ ...account, musicPricing: { ...account.musicPricing, credits: 900 } }, false)
    ;(button as HTMLElement).click() // at once: the page asks for the account now and then
  })
  await message('音乐费用已更新，请确认后重新生成')
  assert.equal(await page.evaluate(() => fake.calls.filter(({ name }) => name === 'generateMusic').length), 0)
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
