import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import { aDelivery, aDraft } from '../platforms/delivery.ts'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

before(async () => {
  whole = await openWholePage()
})
beforeEach(async () => {
  page = await whole.start()
})
after(() => whole.close())

const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)
const calls = (name: string) =>
  page.evaluate(
    name =>
      fake.calls.filter(call => call.name === 'publishingCall' && call.args[0] === name).map(call => call.args[1]),
    name,
  ) as Promise<unknown[][]>

async function openDefaults(account: string) {
  await page.click('[data-route=platforms]')
  await page.click(`[aria-label="更多操作：${account}"]`)
  await page.click('[role=menuitem]:text("发布设置")')
}
async function choose(setting: string, value: string) {
  await page.getByRole('combobox', { name: setting, exact: true }).click()
  await page.click(`[role=option]:text-is("${value}")`)
}
const saved = () => page.waitForSelector('#publish-defaults [role=status]:text("已自动保存")')
const leave = () => page.click('#publish-defaults [aria-label=关闭]')

test('defaults save themselves, and what could not be saved is said even when the dialog has gone', async () => {
  await openDefaults('花间小铺')
  await choose('谁可以看', '仅自己')
  await saved()
  await page.evaluate(() => fake.next('savePlatformPublishDefaults', { refuse: { message: '磁盘空间不足' } }))
  await choose('作品声明', 'AI 生成')
  await page.waitForSelector('#publish-defaults [role=status]:text("保存失败：磁盘空间不足")')
  await page.evaluate(() => fake.next('savePlatformPublishDefaults', { refuse: { message: '磁盘空间不足' } }))
  await leave()
  await message('保存失败：磁盘空间不足')
  await openDefaults('花间小铺')
  const shown = page.getByRole('combobox', { name: '谁可以看', exact: true })
  assert.equal((await shown.textContent())!.trim(), '仅自己')
  await leave()

  await page.click('[role=tab]:has-text("B站")')
  await openDefaults('小满养花')
  const before = (await calls('savePlatformPublishDefaults')).length
  await page.getByLabel('同步动态内容', { exact: true }).pressSequentially('新视频来了')
  await leave()
  await page.waitForFunction(
    () => fake.publishing.state.accounts.find(({ id }) => id === 'bi-1')!.publishDefaults?.dynamicText === '新视频来了',
  )
  assert.equal((await calls('savePlatformPublishDefaults')).length, before + 1)
})

test('a dialog tells a failure of the system in words for its user, and lets them try again', async () => {
  await page.click('[data-route=platforms]')
  await page.click('[aria-label="更多操作：花间小铺"]')
  await page.click('[role=menuitem]:text("编辑别名")')
  await page.fill('dialog input', '周末的号')
  await page.evaluate(() =>
    fake.next('savePlatformAccount', { refuse: { message: 'ENOSPC: no space left on device, write' } }),
  )
  await page.keyboard.press('Enter')
  await page.waitForSelector('dialog .error:text("磁盘空间不足")')
  await page.keyboard.press('Enter')
  await message('账号别名已保存')
})

test('templates go to the ticked accounts only, and to nobody after somebody else has signed in', async () => {
  await page.click('[data-route=platforms]')
  await page.click('text=平台全局设置')
  await choose('允许下载', '不允许')
  await page.click('#publish-defaults [role=tab]:has-text("快手")')
  await choose('谁可以看', '好友可见')
  await page.click('text=清空选择')
  await page.check('#publish-defaults [data-account=ks-1]')
  await page.check('#publish-defaults [data-account=xh-1]')
  await page.click('text=覆盖同步到所选账号 >> nth=-1')
  await page.waitForSelector('#publish-defaults [role=status]:text("已覆盖同步 2 个账号")')
  const defaults = await page.evaluate(() =>
    fake.publishing.state.accounts
      .filter(account => account.publishDefaults)
      .map(({ id, publishDefaults }) => [id, publishDefaults!.visibility]),
  )
  assert.deepEqual(defaults, [
    ['ks-1', 'friends'],
    ['xh-1', 'public'],
  ])

  const before = (await calls('saveGlobalPublishDefaults')).length
  await page.evaluate(() => fake.next('saveGlobalPublishDefaults', { hold: true }))
  await choose('谁可以看', '公开')
  await page.waitForSelector('#publish-defaults [role=status]:text("保存中…")')
  await choose('允许下载', '不允许')
  await page.evaluate(() => fake.setAccount({ ...fake.account(), sessionRevision: 2 }))
  await page.waitForSelector('#publish-defaults', { state: 'detached' })
  await page.evaluate(() => fake.release('saveGlobalPublishDefaults'))
  await page.waitForTimeout(200)
  assert.equal((await calls('saveGlobalPublishDefaults')).length, before + 1)
})

const show = (...deliveries: Partial<Delivery>[]) =>
  page.evaluate(
    list => void fake.publishing.state.deliveries.push(...list),
    deliveries.map((values, at) => aDelivery({ id: `d${at}`, createdAt: at + 1, updatedAt: at + 1, ...values })),
  )

test('what another project has prepared is looked at, confirmed and followed from the queue', async () => {
  const prepared: Partial<Delivery> = {
    accountId: 'dy-1',
    accountName: '花间小铺',
    draft: aDraft({ title: '新茶怎么喝才不浪费' }),
    status: 'review',
    reviewReason: 'user',
    reviewBeforePublish: true,
    preparedForReview: true,
    uploadSession: 's',
    uploadWorkId: 'work',
    reviewSurfaceKind: 'native',
    reviewSurfaceSession: 's',
    reviewSurfaceWorkId: 'work',
    reviewSurfaceAccountId: 'dy-1',
    projectId: 'tea',
    projectName: '茶室日常',
  }
  await show(prepared, { status: 'canceled' })
  await page.click('[data-route=publishQueue]')
  await page.click('tr:has-text("茶室日常") [aria-haspopup=dialog]')
  await page.click('#publish-details .primary:text("确认发布")')
  const says = async (words: string) => (await page.textContent('#publish-confirm'))!.includes(words)
  assert.ok(await says('新茶怎么喝才不浪费'))
  await page.getByText('我已检查平台页面的封面、话题和发布设置').click()
  assert.ok(!(await says('新茶怎么喝才不浪费')), 'whatever stands on the page is sent')
  await page.click('#publish-confirm .primary')
  await message('已确认发布，正在继续处理')
  await page.waitForSelector('[role=tab][aria-selected=true]:has-text("进行中")')
  assert.equal(await page.locator('dialog').count(), 0)
  const [[id, approval]] = (await calls('approvePublish')) as [[string, object]]
  assert.deepEqual([id, 'confirm' in approval], ['d0', true])

  await page.evaluate(() => fake.publishing.step())
  await page.waitForSelector('[role=tab]:has-text("已发布"):has-text("1")')
})

test('forty deliveries turn by the page, and a step that fails leaves its delivery as it was', async () => {
  await show(...Array.from({ length: 40 }, (_, at) => ({ status: 'interrupted' as const, accountName: `账号 ${at}` })))
  await page.click('[data-route=publishQueue]')
  const next = page.getByText('下一页')
  for (const shown of ['2 / 4', '3 / 4', '4 / 4']) {
    await next.press('Enter')
    await page.waitForSelector(`.dock output:text("${shown}")`)
  }
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), '4 / 4', 'the keyboard stays here')
  assert.match((await page.textContent('.deliveries tbody tr'))!, /账号 30/)

  await page.evaluate(() => fake.next('cancelPublish', { refuse: { message: '发布请求已发送，请先核对结果' } }))
  await page.click('[aria-label=取消这条发布] >> nth=0')
  await message('发布请求已发送，请先核对结果')
  await page.click('tr:has-text("账号 30") [aria-haspopup=dialog]')
  await page.click('#publish-details :text("取消任务")')
  await page.waitForSelector('#publish-details', { state: 'detached' })
  await page.waitForSelector('[role=tab]:has-text("已取消"):has-text("1")')
  await page.click('tr:has-text("账号 31") [aria-haspopup=dialog]')
  await page.evaluate(() => void (fake.publishing.state.deliveries.length = 0))
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await page.waitForSelector('#publish-details', { state: 'detached' })
})

test('what a lost connection or a lost login has stopped goes on with one press', async () => {
  const waiting = { status: 'login_required' } as const
  const logins = [
    { ...waiting, accountId: 'dy-1' }, // logged in again
    { ...waiting, accountId: 'dy-2' },
  ]
  await show({ status: 'interrupted' }, { status: 'review', message: '请检查网络后继续' }, ...logins)
  await page.click('[data-route=publishQueue]')
  await page.click('text=继续 3 条发布')
  await message('3 条发布将依次继续')
  await page.waitForSelector('[role=tab]:has-text("待发布"):has-text("3")')
  assert.deepEqual(await calls('resumePublishes'), [[['d0', 'd1', 'd2']]])
})

test('all posts of a project are cancelled at their number, with what is paid for them', async () => {
  const own = { projectId: 'spring', projectName: '春季上新' }
  const billing = { version: 1, mode: 'cloud', unitPrice: 2, priceVersion: 1, contentHash: '' } as const
  const prepared = { status: 'review', billingMilestone: 'prepared_for_review', billing } as const
  await show(
    { ...own, status: 'queued', billing },
    { ...own, ...prepared },
    { ...own, ...prepared },
    { ...own, ...prepared, draft: aDraft({}, { scheduleAt: '2026-01-01T00:00:00.000Z' }) }, // what is too late is given back
    { projectId: 'tea' },
  )
  await page.click('[data-route=publishQueue]')
  const asked = 'dialog :text("这条发布已准备好，已结算的 2 积分不会退回")'
  await page.click('[aria-label=取消这条发布] >> nth=0')
  await page.waitForSelector(asked)
  await page.click('dialog :text("不取消")')
  await page.click('.deliveries [aria-haspopup=dialog] >> nth=0')
  await page.click('#publish-details :text("取消任务")')
  await page.waitForSelector(asked)
  await page.click('dialog :text("不取消")')
  await page.click('#publish-details [aria-label=关闭发布详情]')
  assert.deepEqual(await calls('cancelPublish'), [])

  await page.click('text=取消未完成的任务')
  await page.waitForSelector('dialog :text("其中 2 条已准备好，已结算的 4 积分不会退回")')
  await page.click('dialog :text("不取消")')
  assert.deepEqual(await calls('cancelAllPublishes'), [])
  await page.click('text=取消未完成的任务')
  await page.click('dialog .danger:text("取消 4 条发布")')
  await message('已取消 4 条发布')
})

test('an account is removed by its name, and not while a post needs it', async () => {
  await show({ status: 'review', accountId: 'dy-1' })
  await page.click('[data-route=platforms]')
  const remove = async (name: string) => {
    await page.click(`[aria-label="更多操作：${name}"]`)
    await page.click('[role=menuitem]:text("删除账号")')
  }
  await remove('花间小铺')
  await message('请先处理或取消此账号的发布任务')
  assert.equal(await page.locator('dialog').count(), 0)
  await remove('山野茶事')
  await page.waitForSelector('dialog :text("抖音账号“山野茶事”")')
})

test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
