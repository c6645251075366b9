/*
 * Uses the page as a signed-in user does: leaving and entering the account, managing projects,
 * opening addresses and pressing buttons while a slow operation runs. The tests share one page and
 * run in order, and projects that one of them makes, renames or deletes are what the next finds.
 * Answers are held or refused through `fake` inside the browser, and the calls it recorded show
 * what was really sent. Many steps type without focusing first, which checks where the page leaves
 * the focus.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

// The account's name in the header shows that the user's data has arrived; the first test signs
// out from there.
before(async () => {
  whole = await openWholePage({ viewport: { width: 1440, height: 700 } })
  page = await whole.start()
  await page.waitForSelector('#header-account:text("林小满")')
})
after(() => whole.close())

const keys = async (...names: string[]) => {
  for (const name of names) await page.keyboard.press(name)
}
/**
 * Gives the argument lists of the calls with this name in the order they were made. An empty list
 * means there was no such call, which is how a test shows that nothing was sent.
 */
const called = (name: string) =>
  page.evaluate(name => fake.calls.filter(call => call.name === name).map(({ args }) => args), name)
const openProject = () => page.textContent('#project-current-name')
const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)

test('signing out shows the login page and nothing of the user; signing in works by keyboard alone', async () => {
  await page.click('#header-account')
  await page.click('text=退出登录')
  await page.waitForSelector('.login')
  await page.waitForSelector('#status:not([aria-busy=true])', { state: 'attached' }) // until then presses are dropped
  assert.equal(await page.isVisible('.sidebar'), false)
  // Searches the text of the whole body, hidden parts included, so a project name left in an
  // invisible element would be found as well.
  assert.equal(await page.evaluate(() => document.body.textContent!.includes('春季上新')), false)

  await page.focus('#account-username')
  await keys('Enter')
  assert.equal(await page.textContent('#account-username-error'), '请输入邮箱')
  // A refused form puts the focus into the field that is wrong, so typing goes straight there.
  await page.keyboard.type('xiaoman')
  assert.equal(await page.locator('#account-username-error').count(), 0, 'typing clears it')
  await keys('Tab')
  await page.keyboard.type('wrong')
  await keys('Enter')
  assert.equal(await page.textContent('#account-username-error'), '请输入有效邮箱')
  // The caret is again behind what was typed: `xiaoman` is completed to a full address and not
  // replaced.
  await page.keyboard.type('@huajian.example')
  await keys('Enter')
  assert.equal(await page.textContent('#login-consent-error'), '请先阅读并同意服务条款和隐私政策')
  assert.deepEqual(await called('accountLogin'), [], 'nothing was sent so far')
  // The missing consent has the focus now, so Space ticks it. Two steps back, Enter sends the
  // form, this time for real.
  await keys('Space', 'Shift+Tab', 'Shift+Tab', 'Enter')
  await page.waitForSelector('.login [role=alert]:text("邮箱或密码有误")')
  assert.equal(await page.inputValue('#account-password'), 'wrong', 'what was typed stays')
  // Tabbing into a text field selects its content, so the new password replaces the wrong one.
  await keys('Tab')
  await page.keyboard.type('right')
  // Both answers are arranged before Enter: the login is first refused with a question about the
  // other device, and after the confirmation the reading of the tasks is kept waiting.
  await page.evaluate(() =>
    fake.next('accountLogin', { refuse: { code: 'CONFIRM_SWITCH', message: '已在其他设备登录' } }),
  )
  await page.evaluate(() => fake.next('taskSnapshot', { hold: true }))
  await keys('Enter')
  await page.click('#app-confirm-button-1')
  // From here the login has gone through and the page waits for its tasks, the state in which it
  // has to be drawn once.
  await page.waitForFunction(() => fake.calls.at(-1)!.name === 'taskSnapshot')
  await page.click('[data-action=account-password-toggle]') // draws the page before there is anything of the user
  await page.evaluate(() => fake.release('taskSnapshot'))
  await message('已登录统一账号')
  assert.equal(await openProject(), '春季上新', 'the project that was open last')
  assert.equal(new URL(page.url()).hash, '#ai')
})

test('projects are made, named, opened and deleted by keyboard alone', async () => {
  await page.focus('#project-manager-toggle')
  await keys('Enter', 'Tab', 'Tab')
  // The project that was open last is two tabs from the start of the dialog.
  assert.equal(await page.getAttribute(':focus', 'data-engineering-switch'), 'spring')
  await page.focus('#new-project')
  await keys('Enter')
  await page.keyboard.type('   ')
  await keys('Enter')
  await page.waitForSelector('#dialog [role=alert]:text("工程名称需为1–80个可见字符")')
  // The name must appear exactly as typed. Put into the page as markup, it would read 秋季& and the
  // wait below would fail.
  await page.keyboard.type('秋季&amp;')
  await keys('Enter')
  await page.waitForSelector('#project-current-name:text("秋季&amp;")')

  await page.focus('#project-manager-toggle')
  await keys('Enter')
  await page.focus('li:has-text("茶室日常") [data-engineering-rename]')
  await keys('Enter')
  // The old name is selected when the field opens. If the spaces were added to 茶室日常 instead, the
  // name would be valid and no message would come.
  await page.keyboard.type('  ')
  await keys('Enter')
  await message('工程名称需为1–80个可见字符')
  assert.equal(await page.getAttribute('[data-engineering-name]', 'aria-invalid'), 'true')
  await page.keyboard.type('茶')
  await keys('Enter')
  // The new name is part of the old one, so the second condition is needed to tell them apart.
  await page.waitForSelector('[data-engineering-switch=tea]:has-text("茶"):not(:has-text("日常"))')
  await keys('Escape')
  await page.waitForSelector('dialog', { state: 'detached' })

  await page.click('#project-manager-toggle')
  await page.click('[data-engineering-switch=tea]')
  await page.waitForSelector('#project-current-name:text("茶")')
  // Which project is open outlasts a reload.
  await page.reload()
  await page.waitForSelector('#project-current-name:text("茶")')

  await page.click('#project-manager-toggle')
  await page.click('[data-engineering-delete=spring]')
  const question = await page.innerText('#engineering-delete-dialog')
  // The question tells apart what leaves the list, which files stay on disk, which unsaved videos
  // go with the project and which tasks stand in the way. While such a task exists, the confirming
  // button is disabled.
  assert.match(question, /我的作品中的 \d+ 部作品会从列表中移除，标题和描述不再保留：\n· .+\n/)
  assert.match(question, /视频文件会保留在：\n\/岚音口播\/作品\n/)
  assert.match(question, /还没有保存到我的作品的视频会一并删除：\n· /)
  assert.match(question, /完成或移除后才能删除工程：\n· .*春天第一束花/s)
  assert.ok(await page.isDisabled('[data-engineering-delete-confirm]'))
  await page.click('[data-engineering-delete-cancel]')
  // This is the project that is open, so after deleting it the page has to go on to another one.
  await page.click('li:has-text("茶") [data-engineering-delete]')
  await page.click('[data-engineering-delete-confirm]')
  await message('工程已删除，原始素材和已导出成片已保留')
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), '工程管理', 'no other delete button')
  assert.equal(await openProject(), '春季上新')
})

test('the name that was typed for a project is kept by whoever goes on, and dropped by the cross', async () => {
  // Types a name without confirming it; what happens to it depends on what is pressed next.
  const type = async (id: string, name: string) => {
    await page.click(`[data-engineering-rename="${id}"]`)
    await page.fill('[data-engineering-name]', name)
  }
  const named = (id: string, name: string) =>
    page.waitForSelector(`[data-engineering-switch="${id}"]:has-text("${name}")`)
  // The first two rows are taken as they come, because a project made in the page has no id known
  // beforehand.
  const [one, other] = await page.$$eval('[data-engineering-switch]', rows =>
    rows.map(row => (row as HTMLElement).dataset.engineeringSwitch!),
  )
  await type(one!, '春天')
  // Starting on the second row saves the name typed in the first, and closing the manager below
  // saves the second in the same way.
  await type(other!, '夏天')
  await named(one!, '春天')
  await page.click('[aria-label=关闭工程管理]')
  await page.click('#project-manager-toggle')
  await named(other!, '夏天')
  await type(one!, '不要')
  await page.click('[data-engineering-cancel]')
  await named(one!, '春天')
})

test('a project keeps what was chosen in it, and many projects come in pages', async () => {
  // Closes the manager, which the test before has left open.
  await keys('Escape')
  // Nine projects are made past the page, which doesn't know of them until it reads the workspace
  // again.
  await page.evaluate(() => {
    for (let number = 1; number < 10; number++) window.kesto.createProject(`工程 ${number}`)
  })
  await page.click('#header-account') // reads the workspace again
  await page.click('#project-manager-toggle')
  assert.equal(await page.textContent('#project-manager-dialog output'), '1 / 3')
  await page.click('[aria-label=下一页工程]')
  await page.click('[aria-label=下一页工程]')
  assert.equal(await page.evaluate(() => document.activeElement?.textContent), '3 / 3', 'the last page has no next')
  // The number of rows follows the height of the window: 40 pixels less make four pages out of
  // three, and the third stays open.
  await page.setViewportSize({ width: 1440, height: 660 })
  await page.waitForSelector('#project-manager-dialog output:text("3 / 4")')
})

test('the page opens where its address says, also by the names of earlier versions', async () => {
  // An address on the left must open the page on the right; one that isn't known leads to `ai`.
  for (const [address, opened] of [
    ['tasks', 'tasks'],
    ['persona', 'assets'],
    ['creationQueue', 'ai'],
    ['unknown', 'ai'],
  ]) {
    const url = new URL(page.url())
    url.searchParams.set('opens', address) // another page: one that is still at work would write its own name again
    url.hash = address
    await page.goto(url.href)
    await page.waitForSelector(`#content[data-page=${opened}]`)
  }
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))

test('a button that takes long says so, and so does a press for which there is no time', async () => {
  await page.click('[data-route=platforms]')
  // The held answer keeps the operation running while other presses are tried.
  await page.evaluate(() => fake.next('addPlatformAccount', { hold: true }))
  await page.click('.dock [data-action=platform-add]')
  await page.waitForSelector('.dock [data-action=platform-add][data-waits]')
  // Hides the message once it has been seen. Otherwise the next wait would be met by the old
  // message, and a press that brought none would pass.
  const isAskedToWait = async () => {
    await message('上一步操作还在进行，请稍候')
    await page.evaluate(() => document.querySelector<HTMLElement>('#status')!.hidePopover())
  }
  await page.click('[data-action=platform-check-all]')
  await isAskedToWait()
  await page.click('[aria-label=平台] :text("视频号")')
  await page.click('.dock [data-action=platform-add]') // the same button, for another platform
  await isAskedToWait()
  // Opening the list of projects is still possible; changing to another project is not.
  await page.click('#project-manager-toggle')
  await page.click('[data-engineering-switch]:not([aria-current])')
  await isAskedToWait()
  await page.evaluate(() => fake.release('addPlatformAccount'))
  await message('窗口扫码登录')
  // The mark on the button has to go together with the operation.
  await page.waitForSelector('[data-waits]', { state: 'detached' })

  // What is asked for elsewhere than with such a button takes its time, too.
  await page.click('[data-route=tasks]')
  await page.evaluate(() => fake.next('exportBundle', { hold: true }))
  await page.click('[aria-label=更多操作]')
  await page.click('[role=menuitem]:has-text("导出完整文件")')
  await page.click('[data-route=tasks]')
  await isAskedToWait()
  // Lets the export finish, so that no call is left waiting when the page is closed.
  await page.evaluate(() => fake.release('exportBundle'))
})
