import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import type { PlatformSettings } from '../../src/shared/publishing/draft.ts'
import { type PlatformId, platformIds } from '../../src/shared/publishing/platforms.ts'
import type { PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { aDraft } from '../platforms/delivery.ts'
import { digest, makeVideo } from '../platforms/rig.ts'
import { until } from '../until.ts'
import { dataFolder, startApplication } from './application.ts'

const MOVING = ['preparing', 'uploading', 'submitting', 'verification_required']

test('a video goes to all platforms at once, each with its own words, and none minds the trouble of another', async t => {
  const folder = dataFolder(t)
  const [services, platforms] = await Promise.all([
    startServices({ faults: true }),
    startPlatforms({
      xiaohongshu: { answer: 'cut' },
      bilibili: { refusal: { code: 21125, message: '今日投稿已达上限' } },
    }),
  ])
  const { world, settingsFile, stop } = platforms
  t.after(() => Promise.all([services.stop(), stop()]))
  // Nobody sits through three minutes of waiting for an answer that never comes.
  const settings = JSON.parse(readFileSync(settingsFile, 'utf8'))
  settings.publishing.pace = 4
  writeFileSync(settingsFile, JSON.stringify(settings))

  const videos = ['540x960', '960x540'].map(size => makeVideo(folder, size))
  const dialogs = { openFiles: async () => videos }
  const at = { folder, server: services.origin, platforms: settingsFile, dialogs }
  const { page, quit, ended } = (await startApplication(at))!
  const ask = (name: string, ...args: unknown[]) =>
    page.evaluate(([name, args]) => creatorHost!.publishingCall(name as never, args as never), [name, args] as const)
  await signIn(page)
  await page.waitForFunction(() => document.querySelector('#project-current-name')?.textContent === '示例工程')
  const project = await page.evaluate(() => window.vocaretLocal.state.projects.at(-1)!.id)
  const look = () => page.evaluate(id => creatorHost!.publishingSnapshot(id), project)
  const sees = async (holds: (snapshot: PublishingSnapshot) => unknown) =>
    until(`${holds}`, async () => {
      const snapshot = await look()
      return holds(snapshot) ? snapshot : undefined
    })

  for (const platform of platformIds) {
    await ask('addPlatformAccount', platform)
    world.scan(platform, '1001')
  }
  const { platformAccounts } = await sees(
    ({ platformAccounts, bilibiliPartitions }) =>
      platformAccounts.filter(one => one.loginStatus === 'logged_in').length === platformIds.length &&
      bilibiliPartitions?.length,
  )
  const accountOf = (platform: PlatformId) => platformAccounts.find(one => one.platform === platform)!.id
  await ask('savePlatformPublishDefaults', accountOf('bilibili'), { partitionId: '1020' })
  await ask('importWorks', project)
  const { works } = await sees(snapshot => snapshot.works.length === 2)

  const price = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
  const wordsFor = (platform: PlatformId): PlatformSettings => ({ description: `在${platform}：先看豆子` })
  const rows = Object.fromEntries(platformIds.map(platform => [platform, wordsFor(platform)]))
  const draft = aDraft({ accountIds: platformIds.map(accountOf), tags: ['咖啡'] }, { platforms: rows })
  const ids = (await ask('publishWork', works[0]!.id, draft, price)) as string[]
  const deliveries = ({ publishing }: PublishingSnapshot) => publishing.deliveries.filter(({ id }) => ids.includes(id))
  let most = 0
  const { publishing } = await sees(snapshot => {
    const now = deliveries(snapshot)
    most = Math.max(most, now.filter(({ status }) => MOVING.includes(status)).length)
    return now.every(({ status }) => ['published', 'review', 'unknown', 'login_required'].includes(status))
  })
  assert.ok(most <= 4, `${most} at once`)
  const ends = publishing.deliveries.map(({ platform, status, message }) => [platform, [status, message]] as const)
  const { bilibili, xiaohongshu, ...others } = Object.fromEntries(ends)
  assert.deepEqual([bilibili![0], xiaohongshu![0]], ['review', 'unknown'])
  assert.match(bilibili![1]!, /每天最多投稿5个稿件/)
  assert.ok(
    Object.values(others).every(([status]) => status === 'published'),
    JSON.stringify(others),
  )

  // The next day, and after a look at the platform's own list.
  const idOf = (platform: PlatformId) => publishing.deliveries.find(one => one.platform === platform)!.id
  world.scenario.bilibili.refusal = null
  await ask('resumePublish', idOf('bilibili'))
  await ask('reconcilePublish', idOf('xiaohongshu'), true)
  await sees(snapshot => deliveries(snapshot).every(({ status }) => status === 'published'))
  const words = world.posts.map(({ platform, text }) => text.includes(`在${platform}：`) && platform)
  assert.deepEqual(words.sort(), [...platformIds].sort())
  assert.equal(new Set(world.posts.map(({ video }) => video.sha256)).size, 1)
  const { publishHolds } = await askControl(services.origin, 'insight')
  const paid = Object.values(publishHolds).filter(({ delivery_id }) => ids.includes(delivery_id))
  assert.deepEqual(
    paid.map(({ status }) => status),
    platformIds.map(() => 'settled'),
  )

  const [id] = (await ask('publishWork', works[1]!.id, aDraft({ accountIds: [accountOf('douyin')], tags: ['咖啡'] }), {
    ...price,
    reviewBeforePublish: true,
  })) as string[]
  const is = (status: string) => (snapshot: PublishingSnapshot) =>
    snapshot.publishing.deliveries.find(one => one.id === id)?.status === status
  await sees(is('review'))
  assert.equal(world.posts.length, platformIds.length)
  await ask('approvePublish', id, { confirm: true, platformReviewed: true })
  await sees(is('published'))
  const sent = new Set(world.posts.map(({ video }) => video.sha256))
  assert.deepEqual([world.posts.length, [...sent].sort()], [platformIds.length + 1, videos.map(digest).sort()])
  await quit()
  await ended
})
