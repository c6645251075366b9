import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { dataFolder, startApplication } from './application.ts'

// A new user's way with credits in the real window: an account, a second device, a creation that costs more than there
// is, and what the account says of it afterwards.

pictures.small = true

const person = { email: 'xiaoman@huajian.example', password: 'tulips-in-april', nickname: '林小满' }

const takeOver = (page: Page) => page.click('#app-confirm-button-1')
const press = (page: Page, action: string) => page.click(`[data-creator=${action}]:enabled >> nth=-1`)
const balance = (page: Page, credits: number) => page.waitForSelector(`#header-credits b:text-is("${credits}")`)

test('credits are bought in the middle of a creation, once, and every one of them is explained', async t => {
  const folder = dataFolder(t)
  const { origin: server, paymentGateway, stop } = await startServices({ faults: true })
  t.after(stop)
  const control = (path: string, body?: object) => askControl(server, path, body)
  const { page } = (await startApplication({ folder, server, paymentGateway }))!

  await page.click('[data-action=account-register]')
  await page.fill('#register-nickname', person.nickname)
  await page.fill('#register-email', person.email)
  await page.fill('#register-password', person.password)
  await page.click('text=获取验证码')
  await page.waitForSelector('text=秒后重发')
  const { mails } = await control('insight')
  await page.fill('#register-email_code', mails.at(-1)!.text)
  await page.locator('#registration-consent').check()
  await page.click('[form=registration]')
  await page.waitForSelector('text=注册成功，请使用邮箱登录岚音口播')
  await signIn(page, person)
  await balance(page, 5000)

  // The second device ends the first one's session, which says so when the user comes back to it.
  const other = (await startApplication({ folder: dataFolder(t), server, paymentGateway }))!
  await signIn(other.page, person)
  await takeOver(other.page)
  await balance(other.page, 5000)
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await page.waitForSelector('text=账号已在其他设备登录或会话已失效，请重新登录')
  await signIn(page, person)
  await takeOver(page)
  await balance(page, 5000)

  // Enough for the narration, not for the video.
  await control('balance', { email: person.email, balance: 5 })
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await balance(page, 5)
  await press(page, 'creation-new')
  await page.fill('textarea.script', '主花一支就够，剩下的交给叶材。')
  await press(page, 'voice')
  await page.click('.warning >> text=去充值')

  // The provider takes the payment, and the answer is lost: pressed again, nothing is paid or credited twice.
  const provider = page.frameLocator('iframe.code')
  const payButton = provider.getByRole('button', { name: '付款 ¥9.90' })
  assert.equal(await payButton.evaluate(() => 'creatorHost' in window), false, 'a stranger in the window')
  await control('faults', { endpoint: '/pay', how: { delay: 60_000 }, done: true })
  await payButton.click({ noWaitAfter: true })
  await page.waitForSelector('text=充值成功')
  await page.waitForSelector('text=1,000 积分已到账')
  await page.click('text=完成并返回')
  const before = await control('insight')
  assert.deepEqual([before.orders.length, before.ledger.filter(({ kind }) => kind === 'TEST_RECHARGE').length], [1, 1])

  // The same creation goes on; then the account server itself refuses, and the way to more credits opens.
  await press(page, 'main')
  await press(page, 'style-next')
  const refusal = { code: 'INSUFFICIENT_BALANCE', message: '积分不足', balance: 1, required: 2 }
  await control('faults', { endpoint: '/api/vocaret/operations', how: { status: 402, body: refusal } })
  await press(page, 'finish')
  await page.waitForSelector('text=当前积分：1，本次至少需要：2 积分')
  await page.click('text=去充值 >> nth=-1')
  await page.getByLabel('微信支付').check()
  await page.waitForSelector('img.code')
  assert.equal(await page.locator('text=充值成功').count(), 0, 'the first purchase is over')
  await page.click('text=我已付款，查询到账')
  await page.click('text=完成并返回')
  await press(page, 'finish')
  await page.waitForSelector('[data-creator=save-work]:enabled')
  const made = await page.evaluate(() =>
    window.vocaretLive.resources.tasks.filter(({ internal }) => !internal).map(({ operation }) => operation),
  )
  assert.deepEqual(made, ['align', 'render', 'talk', 'speech'], 'nothing was made twice')

  await page.click('#header-account')
  await page.click('[role=tab]:has-text("积分与创作记录")')
  const names = page.locator('.records td:first-child')
  await names.getByText('调用扣费 · 口播配音').waitFor()
  const rows = await names.allTextContents()
  const { ledger } = await control('insight')
  const spent = ledger.filter(({ kind }) => kind === 'TASK_DEBIT').length
  assert.equal(rows.filter(name => name.startsWith('调用扣费 · ')).length, spent)
  assert.equal(rows.filter(name => /云端创作|积分变动/.test(name)).length, 0, rows.join())
})
