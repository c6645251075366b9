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

test('who deletes a voice is told who speaks with it, and when it is gone for good', async () => {
  const speaker = await page.evaluate(() => {
    const { people, voices } = window.vocaretLocal.state
    const [appearance] = people[0]!.appearances
    appearance!.voiceId = 'own'
    voices.push({ id: 'own', name: '阿宁的声音', custom: true, avatarTaskId: 'avatar' })
    return appearance!.name
  })
  await go('voices')
  await page.click('[data-action=voice-remove][data-id=own]')
  const question = (await page.textContent('#app-confirm-message'))!
  assert.match(question, /不能恢复/)
  assert.ok(question.includes(`删除后需要重新绑定音色：\n· ${speaker}`), question)
  await page.click('#app-confirm-button-0')
})

test('what was spoken before there was a project is kept in the next', async () => {
  await page.evaluate(() => {
    const { id: voiceId } = window.vocaretLocal.state.voices[0]!
    fake.creatorHost.speech({ text: '欢迎光临', voiceId, projectId: '', alone: true })
  })
  await go('voices')
  await page.click('[data-action=voice-generate]')
  await page.waitForSelector('#speech-dialog li:has-text("欢迎光临")')
  await page.click('#speech-dialog footer [data-vc-close]')
})

test('who removes a material is told whose pictures go with it', async () => {
  const titles = await page.evaluate(() => {
    const { creations, creatorDrafts, assets } = window.vocaretLocal.state
    const trimming = Object.values(assets)
      .flat()
      .find(({ title }) => title === '剪根特写')!
    const [shown, chosen] = creations.map(({ id }) => creatorDrafts[id]!)
    Object.assign(chosen!, { materialMode: 'manual', materials: [trimming.id] })
    return [shown!.title, chosen!.title]
  })
  await go('videos')
  await page.click('button:has-text("剪根特写")')
  await page.click('dialog :text("移除素材")')
  const question = (await page.textContent('#app-confirm-message'))!
  for (const title of titles) assert.ok(question.includes(`\n· ${title}`), question)
  await page.click('#app-confirm-button-0')
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
