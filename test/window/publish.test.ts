import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import type { DraftContent } from '../../src/shared/publishing/draft.ts'
import type { PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { aDraft } from '../platforms/delivery.ts'
import { digest, makeVideo } from '../platforms/rig.ts'
import { until } from '../until.ts'
import { dataFolder, startApplication } from './application.ts'

test("the user's own video goes to 抖音, straight away and after a look at the filled page", async t => {
  const folder = dataFolder(t)
  const [services, { world, settingsFile, stop }] = await Promise.all([startServices(), startPlatforms()])
  t.after(() => Promise.all([services.stop(), stop()]))
  const videos = ['540x960', '960x540'].map(size => makeVideo(folder, size))
  const dialogs = { openFiles: async () => videos }
  const at = { folder, server: services.origin, platforms: settingsFile, dialogs }
  const { page, quit, ended } = (await startApplication(at))!
  const ask = (name: string, ...args: unknown[]) =>
    page.evaluate(([name, args]) => creatorHost!.publishingCall(name as never, args as never), [name, args] as const)
  await page.fill('#account-username', DEMO_USER.email)
  await page.fill('#account-password', DEMO_USER.password)
  await page.getByRole('checkbox').check()
  await page.click('[data-action=account-login]')
  await page.waitForFunction(() => document.querySelector('#project-current-name')?.textContent === '示例工程')
  const project = await page.evaluate(() => window.vocaretLocal.state.projects.at(-1)!.id)
  const sees = async (holds: (snapshot: PublishingSnapshot) => unknown) => {
    const look = async () => {
      const snapshot = await page.evaluate(id => creatorHost!.publishingSnapshot(id), project)
      return holds(snapshot) ? snapshot : undefined
    }
    return until(`${holds}`, look)
  }
  await ask('addPlatformAccount', 'douyin')
  world.scan('douyin', '1001')
  const { platformAccounts } = await sees(snapshot => snapshot.platformAccounts[0]?.loginStatus === 'logged_in')
  await ask('importWorks', project)
  const { works } = await sees(snapshot => snapshot.works.length === 2)

  for (const [index, look] of [false, true].entries()) {
    const draft: DraftContent = aDraft({ accountIds: [platformAccounts[0]!.id], tags: ['咖啡'] })
    const options = { billingQuote: { unitPrice: 2, priceVersion: 1 }, reviewBeforePublish: look }
    const [id] = (await ask('publishWork', works[index]!.id, draft, options)) as string[]
    const is = (status: string) => (snapshot: PublishingSnapshot) =>
      snapshot.publishing.deliveries.find(one => one.id === id)?.status === status
    if (look) {
      await sees(is('review'))
      assert.equal(world.posts.length, 1)
      await ask('approvePublish', id, { confirm: true, platformReviewed: true })
    }
    await sees(is('published'))
  }
  assert.deepEqual(world.posts.map(({ video }) => video.sha256).sort(), videos.map(digest).sort())
  await quit()
  await ended
})
