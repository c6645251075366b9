import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { dataFolder, startApplication } from './application.ts'
import { openFixture } from './fixture.ts'

/** Goes there as somebody without a mouse does. */
async function tabTo(page: Page, target: string): Promise<void> {
  const there = page.locator(target).first()
  for (let steps = 0; steps < 60; steps++) {
    await page.keyboard.press('Tab')
    if (await there.evaluate(element => element === document.activeElement)) return
  }
  assert.fail(`the Tab key does not lead to ${target}`)
}

test('everything from the first start to the last project can be done by keyboard alone', async t => {
  const services = await startServices()
  t.after(services.stop)
  const application = (await startApplication({ folder: dataFolder(t), server: services.origin }))!
  const { page } = application
  const { keyboard } = page
  const press = async (target: string) => {
    await tabTo(page, target)
    await keyboard.press('Enter')
  }
  const opened = (name: string) => page.locator('#project-current-name').getByText(name, { exact: true }).waitFor()

  await page.getByText('正在使用本机演示服务').waitFor()
  await tabTo(page, '#account-username')
  await keyboard.type(DEMO_USER.email)
  await tabTo(page, '#account-password')
  await keyboard.type(DEMO_USER.password)
  await tabTo(page, '.login [type=checkbox]')
  await keyboard.press('Space')
  await press('[data-action=account-login]')
  await opened('示例工程')

  await press('#project-manager-toggle')
  await press('#new-project')
  await keyboard.type('夏天的花')
  await keyboard.press('Enter')
  await opened('夏天的花')

  await press('#project-manager-toggle')
  await press('li:has-text("示例工程") [data-engineering-switch]')
  await opened('示例工程')

  await press('#project-manager-toggle')
  await press('li:has-text("夏天的花") [data-engineering-rename]')
  await keyboard.type('夏末的花')
  await keyboard.press('Enter')
  await press('li:has-text("夏末的花") [data-engineering-delete]')
  await press('[data-engineering-delete-confirm]')
  await page.getByText('工程已删除').waitFor()
  assert.equal(await page.locator('[data-engineering-switch]').count(), 1)
  await keyboard.press('Escape')
  await page.locator('dialog').waitFor({ state: 'detached' })

  await press('#header-credits')
  await page.getByRole('dialog').getByText('充值积分').first().waitFor()
  await application.quit()
  await application.ended
})

test("the browser's own keys do nothing, and a Mac's work", async t => {
  const { page } = await openFixture(t)
  const working = async (platform: string) => {
    await page.send('Emulation.setUserAgentOverride', { userAgent: platform, platform })
    return page.run(() =>
      ['ctrlKey n', 'ctrlKey h', 'ctrlKey c', 'metaKey n', 'metaKey h', 'metaKey c'].filter(keys => {
        const [held, key] = keys.split(' ') as [string, string]
        const press = new KeyboardEvent('keydown', { key, [held]: true, bubbles: true, cancelable: true })
        return document.body.dispatchEvent(press)
      }),
    )
  }
  assert.deepEqual(await working('Win32'), ['ctrlKey c', 'metaKey n', 'metaKey h', 'metaKey c'])
  assert.deepEqual(await working('MacIntel'), ['ctrlKey n', 'ctrlKey h', 'ctrlKey c', 'metaKey h', 'metaKey c'])
})
