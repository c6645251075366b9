/*
 * Follows finished works through their page: reading them early, playing and exporting,
 * publication status, the bin and final deletion. The tests share one page with two works in it
 * and run in order; whatever one puts into the bin or brings back is the starting point of the
 * next. Refusals and held answers are set in `fake` inside the browser, and its publishing state
 * is changed directly where something has to happen behind the page's back.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { aDelivery } from '../platforms/delivery.ts'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage()
  page = await whole.start()
})
after(() => whole.close())

test('the works are read while the pointer is on its way to them', async () => {
  await page.waitForSelector('body[data-startup=ready]')
  await page.hover('[data-route=tasks]')
  await page.waitForFunction(() => fake.calls.some(({ name }) => name === 'publishingSnapshot'))
  // The reading begun by the hover has been asked for already; this holds the next one. The list
  // must therefore appear from what was read on the way, without waiting for a second answer.
  await page.evaluate(() => fake.next('publishingSnapshot', { hold: true }))
  // The pointer is already over the link, so pressing the button is enough.
  await page.mouse.down()
  await page.mouse.up()
  await page.waitForSelector('.works li')
  await page.evaluate(() => fake.release('publishingSnapshot'))
})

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
  // One row has to be ticked, that of the open work; a second one would add a line, which the
  // pattern doesn't allow.
  const ticked = await page.locator('.works li:has(:checked)').allTextContents()
  assert.match(ticked.join('\n'), /^\s*别把花[^\n]*$/, 'what nobody has ticked goes with the work that is open')
  // Above 1 the video has data for its current frame. That `currentTime` moves afterwards shows
  // that it really plays.
  await page.waitForFunction(() => document.querySelector('video')!.readyState > 1)
  await page.click('[aria-label=播放预览]')
  await page.waitForFunction(() => document.querySelector('video')!.currentTime > 0.1)

  // The refusal counts for one call, so the same choice succeeds the second time.
  await page.evaluate(() => fake.next('exportBundle', { refuse: { message: '磁盘空间不足' } }))
  await press('导出完整文件')
  await message('磁盘空间不足')
  await press('导出完整文件')
  await message('检查报告已导出')
  // The export must be asked for the work that was opened and not for the first in the list.
  const asked = await page.evaluate(() => fake.calls.findLast(({ name }) => name === 'exportBundle')!.args[0])
  assert.equal((asked as { title: string }).title, '别把花放在果盘旁边')

  await press('打开创作')
  await page.waitForSelector('h1:has-text("别把花放在果盘旁边")')
  // The way back from the creation leads to the same work.
  await page.click('[data-creator=works]')
  await shown('别把花放在果盘旁边')
})

test('a work that has been published says so', async () => {
  await page.waitForSelector('.works li:has-text("立即发布")')
  // The delivery is built here and handed over as plain data, because code in the page can't use
  // this module's imports. The ids are added there, where the works are known.
  await page.evaluate(
    published => {
      const [work] = window.vocaretLocal.state.works
      fake.publishing.state.deliveries.push({ ...published, workId: work!.id, projectId: work!.projectId })
    },
    aDelivery({ status: 'published' }),
  )
  await page.click('[data-route=publishQueue]') // reads what is new
  await page.waitForSelector('[role=tab]:has-text("已发布"):has-text("1")')
  await page.click('[data-route=tasks]')
  await page.waitForSelector('.works li:has-text("已发布")')
})

test('works go to the bin, come back or are gone for good, and a creation can save its work again', async () => {
  const row = (name: string) => page.locator(`#library-trash-dialog li:has-text("${name}")`)
  await press('移入回收站')
  // The first button backs out, so the work stays where it was.
  await page.click('#app-confirm-button-0')
  await shown('别把花放在果盘旁边')
  await page.check('#work-select-all', { force: true })
  await page.click('[data-action=work-delete-selected]')
  // The question must name both works, because the selection may reach beyond the one that is
  // open.
  assert.match(
    (await page.textContent('#app-confirm-message'))!,
    /^将所选 2 部作品移入回收站？\n· .*郁金香.*\n· 别把花/s,
  )
  await page.click('#app-confirm-button-1')
  await page.waitForSelector('.ui-empty [data-route=ai]')

  await page.click('[data-action=library-trash]:has(small:text-is("2"))')
  // One is restored and the other deleted for good, which leaves the bin empty and its button
  // disabled.
  await row('郁金香').getByText('恢复').click()
  await message('已恢复')
  await row('别把花').getByText('永久删除').click()
  await page.click('#app-confirm-button-1')
  await message('已永久删除本地文件')
  await page.waitForSelector('#library-trash-dialog h2:text("回收站为空")')
  assert.ok(await page.isDisabled('#library-trash-dialog footer button'))
  await page.click('[aria-label=关闭回收站]')
  await shown('郁金香为什么一到家就弯腰')

  // The creation outlives its work: saving from it makes the work anew after the file was deleted.
  await page.click('[data-route=ai]')
  await page.click('[data-creator=creation-open]:has-text("别把花")')
  await page.click('[data-creator=save-work]')
  await shown('别把花放在果盘旁边')
})

test('emptying the bin keeps what is in use or has changed meanwhile, and says why', async () => {
  await page.check('#work-select-all', { force: true })
  await page.click('[data-action=work-delete-selected]')
  await page.click('#app-confirm-button-1')
  await page.click('[data-action=library-trash]:has(small:text-is("2"))')
  // One of the two works is refused at the first look, so the question offers to clear the other
  // one only.
  await page.evaluate(() => {
    fake.next('previewPurgeLibrary', { refuse: { message: '请先处理此作品的发布任务' } })
  })
  await page.click('#library-trash-dialog footer button')
  await page.waitForSelector('#app-confirm-message:has-text("其中 1 项可尝试清理")')
  // The answer changes between the question and its confirmation. The work is looked at once more
  // before it is deleted, and since its references are no longer the same, it stays.
  await page.evaluate(() => {
    const { operations } = fake.publishing
    operations.previewPurgeLibrary = () => ({ referenceOnly: true, references: [] })
  })
  await page.click('#app-confirm-button-1')
  const problem = page.locator('#library-trash-error')
  await problem.filter({ hasText: '已清理 0 项；2 项未清理' }).waitFor()
  // Each work that was kept has a line with its own reason, the refusal first and the change after
  // it.
  assert.match((await problem.textContent())!, /：请先处理此作品的发布任务\n.*：引用状态已变化，请重新确认；本次保留$/)
  assert.equal(await page.locator('#library-trash-dialog li').count(), 2)
  await page.click('[aria-label=关闭回收站]')
})

// Compares the faults gathered since the page was opened, so it comes after the other tests.
test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
