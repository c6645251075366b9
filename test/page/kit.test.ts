import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openBrowser } from './browser.ts'

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page
const faults: string[] = []

before(async () => {
  stage = await openBrowser('test/page/gallery.ts')
  page = await stage.browser.newPage({ viewport: { width: 1200, height: 800 } })
  page.on('pageerror', error => faults.push(error.message))
})
after(() => stage.close())
beforeEach(async () => {
  await page.goto('about:blank')
  await page.goto(stage.url)
})

const focused = () => page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent?.trim())
const keys = async (...names: string[]) => {
  for (const name of names) await page.keyboard.press(name)
}

test('a list is chosen from by keyboard alone', async () => {
  await page.focus('#voice-trigger')
  await keys('ArrowDown')
  assert.equal(await focused(), 'kesto-select-1-1', 'the chosen one has the focus')
  await keys('ArrowDown', 'ArrowDown')
  assert.equal(await focused(), 'kesto-select-1-4', 'what is switched off is skipped')
  await keys('a', 'n')
  await keys('Enter')
  assert.equal(await page.textContent('#voice-shown'), 'v5')
  assert.equal(await focused(), 'voice-trigger')
  assert.equal(await page.getAttribute('#voice-trigger', 'aria-label'), '口播音色')
  await keys('ArrowUp')
  assert.equal(await focused(), 'kesto-select-2-6', 'upwards it opens at its end')
  await keys('Escape')
  assert.deepEqual([await focused(), await page.locator('.select-menu').count()], ['voice-trigger', 0])
  await keys('ArrowDown', 'Tab')
  assert.equal(await focused(), 'several-trigger', 'Tab leaves the list and moves on')
})

test('several entries are ticked without closing the list', async () => {
  await page.click('text=选择候选素材')
  await page.click('.select-option >> nth=0')
  await page.click('.select-option >> nth=1')
  assert.equal(await page.textContent('#several-trigger'), '已选 2 份素材')
  await page.mouse.click(5, 5)
  assert.equal(await page.locator('.select-menu').count(), 0)
})

test('controls that came as plain markup get the same look, once', async () => {
  const count = () => page.locator('#plain :is(.select-trigger, .kx-choice-control, .kx-color-trigger)').count()
  assert.equal(await count(), 3)
  await page.selectOption('#plain select', { index: 1 }, { force: true })
  assert.equal(await page.textContent('#plain .select-value'), '二')
  await page.$eval('#plain select', (list: HTMLSelectElement) => (list.disabled = true))
  assert.equal(await page.isDisabled('#plain .select-trigger'), true)
})

test('tabs follow the arrows and are one stop', async () => {
  await page.focus('[role=tab]')
  await keys('ArrowRight', 'ArrowRight')
  assert.equal(await page.getAttribute('[role=tab]:focus', 'aria-selected'), 'true')
  assert.match((await focused())!, /^已完成/)
  await keys('Tab')
  assert.equal(await focused(), '封面截取')
})

test('a colour is applied only when it is one', async () => {
  const typed = () => page.inputValue('[aria-label=HEX颜色值]')
  const trigger = page.locator('#color + button')
  await trigger.click()
  assert.equal(await typed(), '#FFE57A')
  await page.fill('[aria-label=HEX颜色值]', '#12')
  await keys('Enter')
  assert.equal(await page.textContent('.color-panel [role=alert]'), '请输入有效颜色，例如 #FFFFFF')
  await page.fill('[aria-label=HEX颜色值]', '#808080')
  const hue = await page.getAttribute('[aria-label=色相]', 'aria-valuenow')
  assert.equal(hue, '48', 'grey keeps the hue')
  await page.focus('[aria-label=色相]')
  await keys('End', 'ArrowRight')
  assert.equal(await page.getAttribute('[aria-label=色相]', 'aria-valuenow'), '359')
  await page.focus('.color-square')
  await keys('End')
  await keys('Shift+Tab')
  assert.equal(await focused(), '确定', 'Tab stays inside')
  await keys('Enter')
  assert.equal(await page.inputValue('#color'), '#800002')
  assert.equal(await trigger.textContent(), '#800002')
  await trigger.click()
  await page.$eval('#color', (input: HTMLInputElement) => (input.value = '#000000'))
  await page.click('text=确定')
  assert.equal(await page.textContent('.color-panel [role=alert]'), '页面内容已更新，请关闭后重新选择颜色')
})

test('a dialog begins at its title, keeps Escape for what is open in it, and gives the focus back', async () => {
  await page.focus('#open-dialog')
  await keys('Enter')
  assert.equal(await focused(), await page.getAttribute('dialog', 'aria-labelledby'))
  await page.fill('dialog textarea', '第二稿在这里')
  assert.equal(await page.textContent('#length'), '6 字')
  await page.focus('#dialog-voice-trigger')
  await keys('ArrowDown', 'Escape')
  assert.equal(await page.locator('dialog').count(), 1, 'only the list closed')
  await page.click('#hold')
  await keys('Escape', 'Escape')
  assert.equal(await page.locator('dialog').count(), 1, 'work under way holds it')
  await page.click('#release')
  await keys('Escape')
  await page.waitForSelector('dialog', { state: 'detached' })
  assert.equal(await focused(), 'open-dialog')
})

test('a button that waits has the focus again afterwards, unless the user has gone on', async () => {
  const wait = (isWaiting: boolean) =>
    page.$eval(
      '#pick',
      (button: HTMLButtonElement, disabled) => {
        button.disabled = disabled
        return new Promise(requestAnimationFrame).then(() => {})
      },
      isWaiting,
    )
  await page.focus('#pick')
  await wait(true)
  await wait(false)
  assert.equal(await focused(), 'pick')
  await wait(true)
  await page.mouse.click(5, 5)
  await wait(false)
  assert.notEqual(await focused(), 'pick')
})

test('one is picked from many by typing', async () => {
  await page.click('#pick')
  assert.equal(await page.textContent('.is-active'), '温和男声', 'the chosen one is highlighted')
  await page.keyboard.type('AN')
  await keys('ArrowUp')
  await page.keyboard.type('x')
  assert.equal(await page.textContent('#picks'), '没有匹配的音色')
  await keys('Enter', 'Backspace', 'Enter')
  await page.waitForSelector('dialog', { state: 'detached' })
  assert.deepEqual([await page.textContent('#voice-shown'), await focused()], ['v5', 'pick'])
})

test('questions wait for their turn; closing one cancels it', async () => {
  await page.click('#ask')
  assert.equal(await page.locator('dialog').count(), 1)
  assert.equal(await page.textContent('#app-confirm-message'), '<b>春季上新</b>')
  assert.equal(await page.getAttribute('#app-confirm-button-1', 'class'), 'danger')
  await page.click('#app-confirm-button-1')
  await page.waitForSelector('#app-confirm-title:text-is("请确认")')
  await keys('Escape')
  await page.waitForSelector('body[data-answers="1,0"]', { state: 'attached' })
})

test('a menu, the tooltip and messages', async () => {
  await page.focus('#menu')
  await keys('Enter', 'ArrowDown')
  assert.equal(await focused(), '移入回收站')
  await keys('Enter')
  assert.equal(await page.textContent('#status'), '移入回收站')
  assert.equal(await focused(), 'menu')

  await keys('Tab')
  assert.match((await page.textContent('[role=tooltip]'))!, /^标准质量/)
  await keys('Escape')
  assert.equal(await page.locator('[role=tooltip]').count(), 0)

  await page.click('#open-dialog')
  await page.$eval('#trouble', (button: HTMLElement) => button.click())
  assert.equal(await page.locator('dialog #status').isVisible(), true, 'also above a dialog')
  await keys('Escape')
  await page.waitForSelector('body > #status.failed') // it outlives the dialog
})

test('sound is remembered for each kind of preview', async () => {
  await page.click('[data-preview-sound]')
  assert.equal(await page.getAttribute('[data-preview-sound]', 'aria-label'), '开启预览声音')
  const volume = page.locator('[data-preview-loudness]')
  assert.equal(await volume.inputValue(), '0')
  await volume.fill('40')
  assert.equal(await page.getAttribute('[data-preview-sound]', 'aria-label'), '关闭预览声音')
  await volume.fill('0')
  await page.click('[data-preview-sound]')
  assert.equal(await volume.inputValue(), '40', 'back to what was last heard')
})

test('nothing failed on the way', () => assert.deepEqual(faults, []))
