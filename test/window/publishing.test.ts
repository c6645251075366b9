import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { until } from '../until.ts'
import { dataFolder, startApplication } from './application.ts'

/** Red, and blue for nothing but its very last picture. */
async function film(folder: string): Promise<string> {
  const file = join(folder, '别把花放在果盘旁边.mp4')
  const picture = "color=red:s=360x640:r=25:d=3,drawbox=c=blue:t=fill:enable='gte(t,2.95)'"
  const sources = ['-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', 'sine=d=3']
  await command(ffmpeg, ['-v', 'error', '-y', ...sources, '-pix_fmt', 'yuv420p', file])
  return file
}

/** What colour a picture has in its middle. */
async function colour(picture: Buffer, folder: string): Promise<string> {
  const [from, to] = [join(folder, 'cover.jpg'), join(folder, 'colour.rgb')]
  writeFileSync(from, picture)
  await command(ffmpeg, [
    '-v',
    'error',
    '-y',
    '-i',
    from,
    '-vf',
    'scale=1:1',
    '-f',
    'rawvideo',
    '-pix_fmt',
    'rgb24',
    to,
  ])
  const [red = 0, , blue = 0] = readFileSync(to)
  return red > blue ? 'red' : 'blue'
}

test('a finished work is posted once, with its own words, time and the picture that was on the screen', async t => {
  const folder = dataFolder(t)
  const [services, platforms] = await Promise.all([startServices(), startPlatforms()])
  t.after(() => Promise.all([services.stop(), platforms.stop()]))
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
  await page.click('[data-route=tasks]')
  await page.evaluate(() => creatorHost!.publishingCall('addPlatformAccount', ['douyin']))
  platforms.world.scan('douyin', '1001')

  await page.click('[data-action=import-works]')
  await page.waitForSelector('.works [aria-current]:has-text("别把花放在果盘旁边")')
  await page.getByPlaceholder('一句话，让人想点开').fill('别把花放在果盘旁边')
  await page.getByPlaceholder('写下作品简介').fill('成熟的水果会放出一种气体')
  await page.getByPlaceholder('用空格分隔话题').fill('#养花技巧 鲜切花')

  await page.click('[data-kind=portrait]')
  await page.getByLabel('选择封面画面时间').press('End')
  await page.click('#cover-editor .primary')
  await page.waitForSelector('#cover-editor', { state: 'detached' })

  await page.click('[data-action=publish-choose-accounts]')
  await page.getByLabel('选择抖音账号：小满说茶').check()
  await page.click('text=确认选择（1）')
  await page.click('[data-action=publish-platform-settings]')
  await page.getByRole('textbox', { name: '平台标题' }).fill('花和水果不能放在一起')
  await page.click('text="定时发布"')
  const time = await page.getByLabel(/^作品定时发布时间/).textContent()
  await page.click('text=保存设置')

  await page.click('[data-action=publish-batch-send]')
  await page.waitForSelector('#publish-confirm dd:has-text("花和水果不能放在一起 · 公开 · 定时")')
  platforms.world.scenario.douyin.upload = 'waits' // until somebody has looked at it
  await page.click('#publish-confirm .primary')
  await page.click('[role=tab]:has-text("进行中")')
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('.deliveries .live img')?.naturalWidth)
  platforms.world.scenario.douyin.upload = 'works'
  const { posts } = platforms.world
  const post = await until('a post', () => posts[0])
  assert.deepEqual([post.title, post.topics], ['花和水果不能放在一起', ['养花技巧', '鲜切花']])
  assert.match(post.text, /成熟的水果会放出一种气体/)
  assert.ok(time!.includes(new Date(post.schedule!).toTimeString().slice(0, 5)), `${time} ${post.schedule}`)
  assert.equal(await colour(platforms.world.file(post.covers.portrait!.sha256), folder), 'blue')

  const snapshot = () => page.evaluate(() => creatorHost!.publishingSnapshot(''))
  const isPublished = async () =>
    (await snapshot()).publishQueue.deliveries.every(({ status }) => status === 'published')
  await until('the delivery is published', isPublished)
  assert.equal(posts.length, 1)
  assert.deepEqual(faults, [])
  await quit()
  await ended
})
