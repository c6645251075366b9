import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage()
})
beforeEach(async () => {
  page = await whole.start()
  await page.click('[data-route=tasks]')
  await page.waitForSelector('.publish')
})
after(() => whole.close())

const title = () => page.getByPlaceholder('一句话，让人想点开')
const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)
/** The calls of publishing, by their names. */
const asked = (name: string) =>
  page.evaluate(
    name =>
      fake.calls.filter(call => call.name === 'publishingCall' && call.args[0] === name).map(({ args }) => args[1]),
    name,
  ) as Promise<unknown[][]>

async function chooseAccounts(...ids: string[]) {
  await page.click('[data-action=publish-choose-accounts]')
  for (const id of ids) await page.check(`[data-account="${id}"]`)
  await page.click(`text=确认选择（${ids.length}）`)
}

async function confirmPublication() {
  await page.click('[data-action=publish-batch-send]')
  await page.click('#publish-confirm .primary')
}

test('a work goes out by the keyboard alone', async () => {
  /** Goes on with Tab until the control of this name has the focus. */
  const goTo = async (name: string) => {
    for (let steps = 0; steps < 80; steps++) {
      await page.keyboard.press('Tab')
      const label = await page.evaluate(() => {
        const at = document.activeElement!
        if (!at.matches('button, input')) return ''
        return at.ariaLabel || at.closest('label')?.textContent || at.textContent
      })
      if (label.includes(name)) return
    }
    assert.fail(`no way to ${name}`)
  }
  await page.focus('h1 ~ .tools button')
  await goTo('标题')
  await page.keyboard.press('Control+A')
  await page.keyboard.type('花要离水果远一点')
  await goTo('选择账号')
  await page.keyboard.press('Enter')
  await goTo('选择抖音账号：主账号')
  await page.keyboard.press('Space')
  await goTo('确认选择（1）')
  await page.keyboard.press('Enter')
  await goTo('文案与定时发布')
  await page.keyboard.press('Enter')
  await goTo('定时发布')
  await page.keyboard.press('Enter')
  await goTo('作品定时发布时间')
  await page.keyboard.press('Enter')
  await goTo('发布时间分钟')
  await page.keyboard.press('ArrowDown') // at most an hour later; up may be too early for the platform
  await page.keyboard.press('Enter')
  await goTo('保存设置')
  await page.keyboard.press('Enter')
  await message('平台设置已保存')
  await goTo('一键发布')
  await page.keyboard.press('Enter')
  await page.waitForSelector('#publish-confirm')
  await goTo('开始发布')
  await page.keyboard.press('Enter')
  await message('已加入发布队列：1 个作品 × 1 个账号')
  const [[entries]] = (await asked('publishBatch')) as [
    [{ draft: { title: string; settings: { scheduleAt: string } } }[]],
  ]
  assert.equal(entries[0]!.draft.title, '花要离水果远一点')
  assert.ok(Date.parse(entries[0]!.draft.settings.scheduleAt) > Date.now())
})

test('what was sent is never sent again, whatever becomes of the answer', async () => {
  await chooseAccounts('dy-1')
  await page.evaluate(() => fake.next('publishBatch', { lost: true }))
  await confirmPublication()
  await message('已加入发布队列')
  assert.equal((await asked('publishBatch')).length, 1)

  await page.click('[data-route=tasks]')
  assert.equal(await page.locator('[data-work-select]:checked').count(), 0)
  await page.locator('[data-work-select]').first().check()
  await page.click('[data-action=publish-batch-send]')
  await page.waitForSelector('#publish-confirm:has-text("将再发一次")')
  await page.evaluate(() => fake.next('publishBatch', { lost: true, hold: true }))
  await page.click('#publish-confirm .primary')
  await page.waitForFunction(() => fake.calls.filter(({ args }) => args[0] === 'publishBatch').length === 2)
  await page.evaluate(() => {
    fake.always('publishingSnapshot', { refuse: { message: '暂时无法读取' } })
    fake.release('publishBatch')
  })
  await page.waitForSelector('#publish-confirm .primary:text-is("核对结果"):enabled')
  await page.evaluate(() => fake.always('publishingSnapshot', {}))
  await page.click('#publish-confirm .primary:text-is("核对结果")')
  await message('已加入发布队列')
  assert.equal((await asked('publishBatch')).length, 2)
})

test('an account that lacks a setting keeps nobody else waiting, and its settings are one press away', async () => {
  await chooseAccounts('dy-1', 'bi-1')
  await page.click('[data-action=publish-batch-send]')
  const lacks = page.locator('#publish-confirm dd:has-text("请选择 B站投稿分区")')
  await lacks.waitFor()
  await page.click('#publish-confirm .primary')
  await message('已加入发布队列：1 个作品 × 1 个账号')
  const [[[{ draft }]]] = (await asked('publishBatch')) as [[[{ draft: { accountIds: string[] } }]]]
  assert.deepEqual(draft.accountIds, ['dy-1'])

  await page.click('[data-route=tasks]')
  await page.locator('[data-work-select]').first().check()
  await page.click('[data-action=publish-batch-send]')
  await lacks.locator('button').click()
  await page.waitForSelector('dialog:has-text("小满养花") #default-partitionId', { state: 'attached' })
})

test('a refusal leaves everything as it was, and a new price is shown before anything is sent', async () => {
  await chooseAccounts('dy-1')
  await page.evaluate(() => fake.next('publishBatch', { refuse: { message: '积分不足，请充值后继续' } }))
  await confirmPublication()
  await page.waitForSelector('#publish-confirm [role=alert]:has-text("积分不足")')
  await page.evaluate(() => fake.next('publishBatch', { refuse: { message: '价格已变化', code: 'PRICE_CHANGED' } }))
  await page.click('#publish-confirm .primary:has-text("开始发布")')
  await message('发布价格已更新，本次未创建任务、未扣积分')
  assert.equal(await page.evaluate(() => fake.publishing.state.deliveries.length), 0)
})

test('typing is saved in its order, and what could not be saved goes with the next letter', async () => {
  await page.evaluate(() => fake.next('savePublishDraft', { hold: true }))
  await title().fill('')
  await title().pressSequentially('春天的第一束花')
  await page.click('[data-action=publish-platform-settings]')
  await page.evaluate(() => fake.release('savePublishDraft'))
  await page.click('text=保存设置')
  await message('平台设置已保存')
  const saved = (await asked('savePublishDraft')).map(([, draft]) => (draft as { title: string }).title)
  assert.ok(saved.length < 7, `keystrokes are merged: ${saved}`)
  assert.equal(saved.at(-1), '春天的第一束花')

  await page.evaluate(() => fake.next('savePublishDraft', { refuse: { message: '磁盘空间不足' } }))
  await title().press('End')
  await title().press('1')
  await message('自动保存失败：磁盘空间不足')
  await title().press('2')
  await page.waitForFunction(() => fake.publishing.state.drafts.some(draft => draft.title === '春天的第一束花12'))
})

test('what was typed last is there again when the window closes too soon', async () => {
  await page.evaluate(() => fake.next('savePublishDraft', { hold: true }))
  await title().fill('关窗前的最后一句')
  await page.reload()
  await page.waitForFunction(() => fake.publishing.state.drafts.some(draft => draft.title === '关窗前的最后一句'))
  assert.equal(await title().inputValue(), '关窗前的最后一句')
  await page.waitForFunction(() => !window.vocaretLocal.state.publishQueue.drafts.length)
})

test('a model writes for the ticked works while the user types and goes elsewhere', async () => {
  await page.check('#work-select-all')
  await page.evaluate(() => fake.next('generatePublishDraft', { hold: true }))
  await page.click('[data-action=publish-batch-ai]')
  await page.waitForSelector('[data-action=publish-batch-ai]:disabled:has-text("填写中 1/2")')
  await page.getByPlaceholder('写下作品简介').fill('这句是我自己写的')
  await page.click('.works li:nth-child(2) button')
  await page.evaluate(() => fake.release('generatePublishDraft'))
  await message('已为 2 部作品填写发布内容')
  await page.click('.works li:nth-child(1) button')
  assert.equal(await page.getByPlaceholder('写下作品简介').inputValue(), '这句是我自己写的')
  assert.equal(await page.getByPlaceholder('用空格分隔话题').inputValue(), '养花技巧 郁金香 鲜切花')

  await title().fill('自己的标题')
  await page.click('[data-action=publish-ai-current]')
  await page.waitForSelector('#app-confirm-message:has-text("将覆盖 1 个作品")')
  assert.match(await page.innerText('#app-confirm-dialog'), /描述和话题/)
  await page.click('#app-confirm-button-0')
  assert.equal(await title().inputValue(), '自己的标题')
})

test('a cover is cut where the user wants it, and nothing is made twice or left behind', async () => {
  const place = () =>
    page.locator('.crop').evaluate(({ style }) => [style.left, style.top, style.width].map(Number.parseFloat))
  const confirm = () => page.click('#cover-editor .primary')
  await page.click('[data-kind=landscape]')
  await page.waitForSelector('.crop')
  const [left, top, width] = (await place()) as [number, number, number]
  await page.hover('.crop')
  await page.mouse.wheel(0, -100)
  await page.waitForFunction(
    wide => Number.parseFloat(document.querySelector<HTMLElement>('.crop')!.style.width) < wide,
    width,
  )
  await page.keyboard.press('Escape') // the dialog goes, and the next one begins anew
  await page.click('[data-kind=landscape]')
  await page.waitForSelector('.crop')
  assert.deepEqual(await place(), [left, top, width])
  await page.press('[data-corner=nw]', 'Shift+ArrowRight')
  assert.ok((await place())[2]! < width)
  const box = (await page.locator('.crop').boundingBox())!
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
  await page.mouse.down()
  await page.mouse.move(box.x + box.width / 2, box.y - 900)
  await page.mouse.up()
  assert.equal((await place())[1], 0, 'it stops at the edge')

  await page.evaluate(() => fake.next('savePublishDraft', { refuse: { message: '磁盘空间不足' } }))
  await confirm()
  await page.waitForSelector('#cover-editor [role=alert]:has-text("磁盘空间不足")')
  await confirm()
  await page.waitForSelector('.landscape img')
  assert.deepEqual([(await asked('capturePublishCover')).length, (await asked('cropPublishCover')).length], [1, 1])
  assert.equal((await asked('discardPublishCover')).length, 1, 'the whole picture is not needed any more')

  await page.click('[data-kind=portrait]')
  await page.click('text=上传封面')
  const drop = (size: number, type: string) =>
    page.evaluate(
      ([size, type]) => {
        const dataTransfer = new DataTransfer()
        dataTransfer.items.add(new File([new Uint8Array(size)], 'cover', { type }))
        const event = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer })
        document.querySelector('#cover-editor .screen')!.dispatchEvent(event)
      },
      [size, type] as const,
    )
  await drop(9, 'text/plain')
  await page.waitForSelector('#cover-editor [role=alert]:has-text("请选择JPG、PNG或WebP图片")')
  await drop(9, 'image/png')
  await page.click('#cover-editor .primary:enabled')
  await page.waitForSelector('.portrait img')
  assert.equal((await asked('importDroppedPublishCover')).length, 1)
})

test('nothing of one person is left for the next', async () => {
  await chooseAccounts('dy-1')
  await title().fill('只有我看得见')
  await page.click('[data-action=publish-platform-settings]')
  await page.evaluate(() => {
    const { account } = fake
    fake.setAccount({ ...account(), sessionRevision: 2 })
  })
  await page.waitForSelector('#platform-publish', { state: 'detached' })
  await page.waitForSelector('[data-action=publish-choose-accounts]:has-text("选择账号")')
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
