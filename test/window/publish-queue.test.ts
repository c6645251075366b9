import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { until } from '../until.ts'
import { dataFolder, startApplication } from './application.ts'

async function film(folder: string): Promise<string> {
  const file = join(folder, '手冲咖啡的三个误区.mp4')
  const sources = ['-f', 'lavfi', '-i', 'testsrc2=s=360x640:r=25:d=3', '-f', 'lavfi', '-i', 'sine=d=3']
  await command(ffmpeg, ['-v', 'error', '-y', ...sources, '-pix_fmt', 'yuv420p', file])
  return file
}

/** Adds an account by its buttons. On the platform somebody scans the code. */
async function addAccount(page: Page, name: string, scan: () => void): Promise<void> {
  await page.click('.dock [data-action=platform-add]')
  await page.waitForSelector('.batch:has-text("返回扫码窗口")')
  scan()
  await page.waitForSelector(`.accounts li:has-text("${name}"):has-text("已登录")`)
}

test('accounts are added and set up, and a delivery is followed, looked at and sent', async t => {
  const folder = dataFolder(t)
  const [services, platforms] = await Promise.all([startServices(), startPlatforms()])
  t.after(() => Promise.all([services.stop(), platforms.stop()]))
  const { world } = platforms
  const own = await film(folder)
  const { page, quit, ended } = (await startApplication({
    folder,
    server: services.origin,
    platforms: platforms.settingsFile,
    dialogs: { openFiles: async () => [own] },
  }))!
  const faults: string[] = []
  page.on('pageerror', error => faults.push(error.message))
  await signIn(page)

  await page.click('[data-route=platforms]')
  await addAccount(page, '小满说茶', () => world.scan('douyin', '1001'))
  await addAccount(page, '山野骑行', () => world.scan('douyin', '1002'))
  const first = page.locator('.accounts li', { hasText: '小满说茶' })
  await first.filter({ hasText: /粉丝 1.2\s*万|粉丝 12,000/ }).waitFor()
  const isSeen = () => first.locator('img').evaluate((picture: HTMLImageElement) => picture.naturalWidth > 0)
  await until('a picture of the account', isSeen)

  await first.getByLabel('更多操作：小满说茶').click()
  await page.click('[role=menuitem]:text("发布设置")')
  await page.getByLabel('谁可以看', { exact: true }).last().click()
  await page.click('[role=option]:text("仅自己")')
  await page.waitForSelector('#publish-defaults [role=status]:text("已自动保存")')
  await page.click('#publish-defaults [aria-label=关闭]')

  await page.click('[data-route=tasks]')
  await page.click('[data-action=import-works]')
  await page.getByPlaceholder('一句话，让人想点开').fill('手冲咖啡的三个误区')
  await page.getByPlaceholder('写下作品简介').fill('水温不是越高越好')
  await page.getByPlaceholder('用空格分隔话题').fill('咖啡')
  await page.click('[data-action=publish-choose-accounts]')
  await page.getByText('全选已登录账号').click()
  await page.click('text=确认选择（2）')
  await page.click('[data-action=publish-batch-send]')
  await page.getByText('上传后先检查，确认后再发布').click()
  await page.click('#publish-confirm .primary')

  await page.waitForSelector('.deliveries .live > img')
  const rowOf = (name: string) => page.locator('.deliveries tbody tr', { hasText: name })
  const open = (name: string, state: string) =>
    rowOf(name).locator(`[aria-haspopup=dialog]:has-text("${state}")`).click()

  world.scenario.douyin.trouble = 'verify-on-publish'
  await open('小满说茶', '待检查')
  await page.click('#publish-details .primary:text("确认发布")')
  await page.getByText('我已检查平台页面的封面、话题和发布设置').click()
  await page.click('#publish-confirm .primary')
  await open('小满说茶', '待验证')
  await page.click('#publish-details .primary')
  await page.waitForSelector('[aria-label=收起发布画面]')
  await rowOf('小满说茶').getByLabel('取消这条发布').click({ trial: true }) // nothing in the row covers it
  world.scenario.douyin.trouble = 'none' // the person in front of the window has entered the code
  await page.waitForSelector('[role=tab]:has-text("已发布"):has-text("1")')

  await open('山野骑行', '待检查')
  await page.click('#publish-details .plain:text("取消任务")')
  await page.click('#app-confirm-dialog .danger') // it is paid for
  await page.waitForSelector('[role=tab]:has-text("已取消"):has-text("1")')

  await page.click('[data-route=platforms]')
  const choose = async (name: string, action: string) => {
    await page.getByLabel(`更多操作：${name}`).click()
    await page.click(`[role=menuitem]:text("${action}")`)
  }
  await choose('山野骑行', '编辑别名')
  await page.getByLabel('账号别名（选填）').fill('周末的号')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.accounts li:has-text("周末的号 · 粉丝 860")')
  await choose('山野骑行', '删除账号')
  await page.click('dialog .danger')
  await page.waitForSelector('[role=tab]:has-text("抖音"):has-text("1/1")')

  assert.deepEqual(
    world.posts.map(({ uid, title, visibility }) => [uid, title, visibility]),
    [['1001', '手冲咖啡的三个误区', 'private']],
  )
  assert.deepEqual(faults, [])
  await quit()
  await ended
})
