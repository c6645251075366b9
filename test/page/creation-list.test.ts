import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage({ viewport: { width: 1440, height: 900 } })
  page = await whole.start()
  await page.waitForSelector('.creations')
})
after(() => whole.close())

const titles = () => page.$$eval('.creations b', all => all.map(title => title.textContent))
const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)
const noDialog = () => page.waitForSelector('dialog', { state: 'detached' })

test('creations are found by status and by words, and open by keyboard', async () => {
  const all = (await titles()).length
  await page.focus('[role=tab][aria-selected=true]')
  await page.keyboard.press('ArrowRight')
  await page.waitForSelector('[role=tab][aria-selected=true]:has-text("草稿")')
  assert.ok((await titles()).length < all)
  await page.click('[role=tab]:has-text("全部")')

  const search = page.locator('[aria-label=搜索创作]')
  await search.fill('别把花')
  assert.deepEqual(await titles(), ['别把花放在果盘旁边'])
  await search.fill('不在这里')
  await page.waitForSelector('text=没有匹配的创作')
  await search.fill('')
  assert.equal((await titles()).length, all)

  await page.focus('.creations li:has-text("三十块钱") > button')
  await page.keyboard.press('Enter')
  await page.waitForSelector('h1:has-text("三十块钱")')
  await page.click('[data-creator=creation-list]')
})

test('a long list opens with its beginning, and grows while the user scrolls; a search finds all of it', async () => {
  await page.evaluate(() => {
    const { creations, creatorDrafts } = window.vocaretLocal.state
    const shown = document.querySelector<HTMLElement>('[data-creator=creation-open]')!.dataset.id
    const model = creations.find(({ id }) => id === shown)!
    for (let number = 0; number < 300; number++) {
      const id = `old-${number}`
      creations.push({ ...model, id, updatedAt: -number })
      creatorDrafts[id] = { title: `旧作 ${number}` }
    }
  })
  const search = page.locator('[aria-label=搜索创作]')
  await search.fill('旧作')
  assert.ok((await titles()).length < 150)
  await page.hover('.creations li')
  while ((await titles()).at(-1) !== '旧作 299') {
    await page.mouse.wheel(0, 1000)
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  await search.fill('旧作 299')
  assert.deepEqual(await titles(), ['旧作 299'])
  await page.evaluate(() => {
    const { state } = window.vocaretLocal
    state.creations = state.creations.filter(({ id }) => !id.startsWith('old-'))
  })
  await search.fill('')
})

test('a creation is deleted when the user says so, never while it is being made', async () => {
  const remove = (title: string) => page.locator(`[aria-label^="删除${title}"]`)
  assert.equal(await remove('春天第一束花').isDisabled(), true)
  await remove('剪根这件小事').click()
  await page.click('#app-confirm-button-0')
  assert.equal(await remove('剪根这件小事').count(), 1)

  await page.evaluate(() => fake.next('deleteLocal', { refuse: { message: '上次清理尚未完成，请重启客户端后重试' } }))
  await remove('剪根这件小事').click()
  await page.click('#app-confirm-button-1')
  await message('上次清理尚未完成')
  await remove('剪根这件小事').click()
  await page.click('#app-confirm-button-1')
  await remove('剪根这件小事').waitFor({ state: 'detached' })
})

/** Chooses from a list by what it is called. */
const choose = async (list: string, option: string) => {
  await page.click(`dialog [role=combobox][aria-label="${list}"]`)
  await page.click(`.select-option:text("${option}")`)
}

test('many creations begin from one subject, at the price that the dialog names', async () => {
  await page.click('[data-creator=autopilot-new]')
  await page.click('dialog .primary')
  await page.waitForSelector('dialog [role=alert]:text("请填写创作主题")')
  await page.fill('dialog textarea', '给刚开始养花的人，分享三个延长鲜花花期的方法，越简单越好')
  await choose('批量口播质量', '标准质量')
  assert.equal(await page.textContent('dialog [aria-label=批量视频清晰度] .select-value'), '1080P')
  await choose('创作数量', '3 条')

  // Pressed in the same moment: the page reads prices anew by itself from time to time.
  const raisePriceAndPress = (credits: number) =>
    page.evaluate(async credits => {
      const account = structuredClone(await fake.creatorHost.account())
      account.creationPricing!.rules!.find(({ capability }) => capability === 'SCRIPT')!.credits = credits
      fake.setAccount(account, false)
      document.querySelector<HTMLElement>('dialog .primary')!.click()
    }, credits)
  await raisePriceAndPress(10)
  await page.waitForSelector('dialog [role=alert]:text("文案费用已更新")')
  await page.waitForSelector('dialog >> text=共 3 条 · 每条文案 10 积分')
  await page.click('dialog .primary')
  await noDialog()
  await message('已加入 3 条批量创作')

  const names = (await titles()).slice(0, 3)
  assert.deepEqual(
    names.map(name => name!.at(-1)),
    ['1', '2', '3'],
  )
  const request = await page.evaluate(
    () => fake.calls.findLast(({ name }) => name === 'autopilotBatch')!.args[0] as { creationIds: string[] },
  )
  assert.equal(request.creationIds.length, 3)

  await page.click('.batch >> text=暂停')
  await page.click('.batch >> text=继续')
  await page.waitForSelector('.batch >> text=暂停')
})

test('the first list shows while the rest is still read: what is pressed there is done then, and nothing is saved', async () => {
  page = await whole.start({ resources: { hold: true } })
  await page.click('.creations li:has-text("三十块钱") > button')
  await page.click('[aria-label=搜索创作]')
  await page.fill('[aria-label=搜索创作]', '三十块钱')
  assert.equal((await titles()).length, 1)
  const kept = await page.evaluate(() => {
    const mayClose = dispatchEvent(new Event('beforeunload', { cancelable: true }))
    return [mayClose, localStorage.length, fake.calls.some(({ name }) => name.startsWith('saveState'))]
  })
  assert.deepEqual(kept, [true, 0, false])
  assert.equal(await page.getAttribute('body', 'data-startup'), 'listed')
  await page.evaluate(() => fake.release('resources'))
  await page.waitForSelector('h1:has-text("三十块钱")')
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
