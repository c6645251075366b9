import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { platformIds } from '../../src/shared/publishing/platforms.ts'
import type { PublishingMark, PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { aDraft } from '../../test/platforms/delivery.ts'
import { until } from '../../test/until.ts'
import { attach, end, type Stage } from './stage.ts'

pictures.small = true
const SCRIPT =
  '很多人以为手冲咖啡水温越高越好，其实浅烘豆用九十三度，深烘豆用八十八度就够了。水太烫，苦味和涩味会一起出来。第二个误区，是研磨越细越香。磨得太细，水流不下去，萃取过度，喝起来像中药。'

/** Publishing in the newest project: all of it, or what is new since an earlier answer. */
export const publishing = (page: Page, since?: PublishingMark): Promise<PublishingSnapshot> =>
  page.evaluate(
    since => window.creatorHost!.publishingSnapshot(window.vocaretLocal.state.projects.at(-1)!.id, since),
    since,
  )

/** What is pressed from a script to a saved work. */
export const STEPS = ['voice', 'main', 'style-next', 'finish', 'save-work'] as const

export const press = (page: Page, action: string) =>
  page.click(`[data-creator=${action}]:enabled >> nth=-1`, { timeout: 300_000 })

export async function newCreation(page: Page): Promise<void> {
  await page.click('[data-route=ai]')
  if (!(await page.$('[data-creator=creation-new]'))) await press(page, 'creation-list')
  await press(page, 'creation-new')
  await page.waitForSelector('textarea.script')
}

/** Another degree makes it another video. */
export const writeScript = (page: Page, degree = '九十三') =>
  page.fill('textarea.script', SCRIPT.replace('九十三', degree))

/** Posts the newest work, and waits for the end of that. `seen` is what publishing looks like before. */
export async function post(page: Page, { works, platformAccounts, at }: PublishingSnapshot, accounts?: string[]) {
  const draft = aDraft({ accountIds: accounts ?? platformAccounts.map(({ id }) => id), tags: ['咖啡'] })
  const price = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
  const ids = await page.evaluate(
    ([id, draft, price]) => window.creatorHost!.publishingCall('publishWork', [id, draft, price]),
    [works[0]!.id, draft, price] as const,
  )
  await until('the posts', async () => {
    await pause(300) // to ask costs more than to post
    const rows = (await publishing(page, at)).publishQueue.deliveries.filter(({ id }) => ids.includes(id))
    return rows.length === ids.length && rows.every(({ status }) => ['published', 'review', 'unknown'].includes(status))
  })
}

/** Fills a folder with one video that has everything, and a post on each platform. */
export async function makeFirstVideo({ launch, world }: Stage, folder: string): Promise<void> {
  const application = launch(folder)
  const { page } = await attach(folder)
  await signIn(page)
  await page.waitForSelector('#project-current-name:has-text("示例工程")')
  for (const platform of platformIds) {
    await page.evaluate(name => window.creatorHost!.publishingCall('addPlatformAccount', [name]), platform)
    world.scan(platform, '1001')
  }
  await newCreation(page)
  await writeScript(page)
  for (const action of STEPS) await press(page, action)
  const seen = await until('the work and all accounts', async () => {
    const seen = await publishing(page)
    const isIn = seen.platformAccounts.filter(({ loginStatus }) => loginStatus === 'logged_in')
    return isIn.length === platformIds.length && seen.bilibiliPartitions?.length && seen.works.length ? seen : undefined
  })
  const { id } = seen.platformAccounts.find(({ platform }) => platform === 'bilibili')!
  await page.evaluate(
    id => window.creatorHost!.publishingCall('savePlatformPublishDefaults', [id, { partitionId: '1020' }]),
    id,
  )
  await post(page, seen)
  await end(application)
}
