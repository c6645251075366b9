import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { shipped } from '../../src/desktop/base/resources.ts'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage()
  page = await whole.start()
  await page.click('[data-route=assets]')
})
after(() => whole.close())

const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)
const card = (name: string) => page.click(`[data-appearance-card]:has-text("${name}")`)
const error = () => page.textContent('dialog .error >> nth=-1')
const next = (name: string) => page.click(`[data-avatar-action=${name}]:enabled`)

test('a presenter is named, given a voice and taken into a creation', async () => {
  await card('小满 · 窗边')
  await page.click('[aria-label=编辑形象名称]')
  await page.fill('[aria-label=形象名称]', '  ')
  await page.click('dialog footer button:text-is("保存")')
  assert.equal(await error(), '请填写形象名称')
  await page.press('[aria-label=形象名称]', 'Escape')
  assert.equal(await page.textContent('.named .cut'), '小满 · 窗边', 'the dialog stays open')
  await page.click('[aria-label=编辑形象名称]')
  await page.fill('[aria-label=形象名称]', '窗边的小满')
  await page.selectOption('[aria-label=绑定音色]', 'story', { force: true })
  await page.click('dialog footer .primary')
  await page.waitForSelector('[data-creator=choose-appearance]:has-text("窗边的小满")')
  assert.equal(await page.locator('[data-creator-field=voice]').inputValue(), 'story')
  await page.click('[data-route=assets]')
  assert.match((await page.textContent('[data-appearance-card]:has-text("窗边的小满")'))!, /故事女声/)

  await page.evaluate(() => {
    const { projectPeople } = window.vocaretLocal.state
    for (const id in projectPeople) if (id !== 'spring') projectPeople[id] = []
  })
  await page.click('#project-manager-toggle')
  await page.click('[data-engineering-delete=spring]')
  assert.match(await page.innerText('#engineering-delete-dialog'), /· 窗边的小满\n/)
  await page.click('[data-engineering-delete-cancel]')
  await page.click('[aria-label=关闭工程管理]')
})

test('what was typed in the details of a presenter or a material is not dropped without a question', async () => {
  const details = [
    ['people', '[data-appearance-card]', '放弃形象修改？'],
    ['images', '[data-vcm=detail]', '放弃素材修改？'],
  ]
  for (const [tab, entry, question] of details) {
    await page.click(`[data-action=sound-tab][data-id=${tab}]`)
    await page.click(entry!)
    await page.fill('dialog textarea', '在花店门口')
    await page.keyboard.press('Escape')
    await page.waitForSelector(`#app-confirm-title:text("${question}")`)
    await page.click('#app-confirm-button-0')
    assert.equal(await page.inputValue('dialog textarea'), '在花店门口')
    await page.click('dialog header [data-vc-close]')
    await page.click('#app-confirm-button-1')
    await page.waitForSelector('dialog', { state: 'detached' })
  }
  await page.click('[data-action=sound-tab][data-id=people]')
})

test('a video that the back end refuses can be imported again', async () => {
  await page.click('[data-vc=appearance-import]')
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.click('dialog .drop-zone', { position: { x: 9, y: 9 } }), // not only its button
  ])
  await chooser.setFiles(shipped('characters', 'ruoxi.mp4'))
  await page.evaluate(() => fake.next('importCharacter', { refuse: { message: '磁盘空间不足' } }))
  await page.click('dialog footer .primary:enabled')
  await page.waitForSelector('dialog .error:has-text("磁盘空间不足")')
  await page.fill('dialog [maxlength="40"]', '若溪在店里')
  await page.click('dialog footer .primary:enabled')
  await message('出镜形象已导入，正在理解形象')
  await page.waitForSelector('[data-appearance-card]:has-text("若溪在店里")')
})

test('a digital person costs what the buttons say, and what is open is asked for again', async () => {
  await page.click('[data-avatar-new]')
  await page.waitForSelector('[data-avatar-action=image]:has-text("15积分")')
  await next('image')
  await page.waitForSelector('[data-avatar-action=confirm]')
  await page.selectOption('[aria-label=发型]', '低马尾', { force: true })
  await page.waitForSelector('[data-avatar-action=image]')
  assert.equal(await page.textContent('[data-avatar-portrait-note]'), '设定已修改，需重新生成图片。')
  await page.selectOption('[aria-label=发型]', '披肩直发', { force: true })
  await next('confirm')

  await page.fill('[data-avatar-field=narration]', '字'.repeat(41))
  assert.ok(await page.isDisabled('[data-avatar-action=video]'))
  await page.selectOption('[aria-label=视频时长]', '15', { force: true })
  await page.evaluate(() => fake.next('avatarVideo', { open: true }))
  await next('video')
  await next('resume')
  await next('save')
  await message('数字人形象已保存')
  const ordered = await page.evaluate(() => fake.calls.filter(({ name }) => name === 'avatarVideo').length)
  assert.equal(ordered, 1)

  await page.click('[data-avatar-new]')
  assert.equal(await page.textContent('.named .cut'), '未命名形象')
  await next('image')
  await page.click('dialog [data-vc-close]')
  await page.click('[data-avatar-delete]')
  await page.click('#app-confirm-button-1')
  await message('待保存形象已删除')
})

test('a digital person goes by the name that was typed last, whatever is made of them next', async () => {
  const type = async (name: string) => {
    await page.click('[aria-label=编辑形象名称]')
    await page.fill('[aria-label=形象名称]', name)
  }
  const listed = (name: string) => page.waitForSelector(`[data-avatar-job]:has-text("待保存形象"):has-text("${name}")`)
  await page.click('[data-avatar-new]')
  await type('小禾')
  await next('image')
  await next('confirm')
  assert.equal(await page.textContent('.named .cut'), '小禾')
  await type('阿禾')
  await page.press('[aria-label=形象名称]', 'Enter')
  await next('video')
  await page.waitForSelector('[data-avatar-action=save]')
  await page.click('dialog footer [data-vc-close]')
  await listed('阿禾')

  await page.click('[data-avatar-job]:has-text("阿禾")')
  await type('不要')
  await page.press('[aria-label=形象名称]', 'Escape')
  await type('不要')
  await page.click('[aria-label=取消修改名称]')
  assert.equal(await page.textContent('.named .cut'), '阿禾')
  await type('禾老师')
  await page.click('dialog header [data-vc-close]')
  await listed('禾老师')
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
