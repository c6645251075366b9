import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import type { Scenario } from '../../dev/stand-ins/platforms/scenario.ts'
import type { Delivery, DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import type { DraftContent } from '../../src/shared/publishing/draft.ts'
import type { PlatformId } from '../../src/shared/publishing/platforms.ts'
import { until } from '../until.ts'
import { afterLogin } from './account.ts'
import type { Rig } from './rig.ts'

// What a platform does, how a publication ends then, and what both ledgers say: what the platform was given, and what
// the account was charged.

export type End = [status: DeliveryStatus, message: RegExp, posts: number, credits: string]

export interface Trouble {
  name: string
  change: Partial<Scenario>
  /** What the account's posts start from. */
  chosen?: Record<string, unknown>
  /** How it ends by the page's own services, and by its form. */
  services?: End
  form?: End
  /** The user doesn't continue, and gets the credits back. */
  givesUp?: true
  /** Nothing more will come once the delivery says this. */
  hurry?: DeliveryStatus
}

const asked: End = ['login_required', /登录|验证/, 0, 'held']

/** What happens on every platform, whichever way its posts go. */
export const everywhere: Trouble[] = [
  {
    name: 'a page that hangs for seven seconds',
    change: { busy: 7000 },
    services: ['published', /确认/, 1, 'settled'],
    form: ['published', /发布|稿件/, 1, 'settled'],
  },
  {
    name: 'a code that is asked for in the page itself',
    change: { trouble: 'verify', check: 'code-in-page' },
    services: asked,
    form: asked,
  },
]

/** The user agrees to what they see. */
async function approve({ call, rest }: Rig, { id, reviewPageToken, reviewDraftSnapshot }: Delivery): Promise<Delivery> {
  await call('approvePublish', id, { confirm: true, platformReviewed: true, reviewPageToken, reviewDraftSnapshot })
  return rest(id)
}

/** Publishes after the user has looked at the filled page and agreed. */
export async function publishSeen(rig: Rig, work: string, draft: DraftContent): Promise<Delivery> {
  const seen = await rig.publish(work, draft, { look: true })
  const { status, reviewReason, message } = seen
  assert.deepEqual([status, reviewReason, rig.world.posts.length], ['review', 'user', 0], message)
  return approve(rig, seen)
}

/** Where nothing was posted, the user continues once all is well again: then there is exactly one post. */
export async function endsAsTold(
  t: TestContext,
  rig: Rig,
  { troubles, usual, draft, video }: { troubles: Trouble[]; usual?: object; draft: DraftContent; video: string },
) {
  const { world, useServices, call, accountId } = rig
  for (const { name, change, chosen, givesUp, hurry, ...ways } of [...troubles, ...everywhere])
    for (const way of ['services', 'form'] as const) {
      const [status, message, posts, credits] = ways[way] ?? []
      if (!status) continue
      await t.test(`${name}, by the page's ${way}`, async () => {
        useServices(way === 'services')
        rig.set(change)
        if (usual) await call('savePlatformPublishDefaults', accountId, { ...usual, ...chosen })
        const work = await rig.addWork(video)
        let delivery = await rig.publish(work, draft, { hurry })
        const hold = async () => {
          const { publishHolds } = await rig.insight()
          return Object.values(publishHolds).find(one => one.delivery_id === delivery.id)?.status
        }
        assert.equal(delivery.status, status, delivery.message)
        assert.match(delivery.message, message!)
        assert.deepEqual([world.posts.length, await hold()], [posts, credits])
        rig.set({})
        if (status === 'review' && !givesUp) {
          await rig.followed()
          await call('resumePublish', delivery.id)
          delivery = await rig.rest(delivery.id)
          assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
        }
        const isPosted = world.posts.length > 0
        await rig.settle(delivery)
        await until('the end of the hold', async () => (await hold()) !== 'held')
        assert.equal(await hold(), isPosted ? 'settled' : 'released')
      })
    }
}

interface Publication {
  /** What the account's posts start from. */
  usual?: object
  draft: DraftContent
  video: string
}

export const BUTTONS: Record<PlatformId, string> = {
  douyin: '发布',
  kuaishou: '发布',
  channels: '发表',
  xiaohongshu: '发布',
  bilibili: '立即投稿',
}

/** The user continues until they are asked to look, or there is nothing to continue. */
async function goOn({ call, rest }: Rig, id: string): Promise<Delivery> {
  let delivery = await rest(id)
  for (let presses = 0; presses < 3 && delivery.status === 'review' && !delivery.preparedForReview; presses++) {
    await call('resumePublish', id)
    delivery = await rest(id)
  }
  return delivery
}

/** What people do meanwhile is the same on every platform, whichever way its posts go. */
export async function withstandsPeople(t: TestContext, rig: Rig, { usual, draft, video }: Publication) {
  const { world, platform, useServices, call, accountId } = rig
  if (usual) await call('savePlatformPublishDefaults', accountId, usual)
  const account = async () => (await rig.runtime.snapshot('p')).platformAccounts[0]!
  await afterLogin(account, id => call('checkPlatformAccount', id))
  const [own, other] = world.people as [(typeof world.people)[0], (typeof world.people)[0]]
  for (const way of ['services', 'form'] as const) {
    useServices(way === 'services')
    rig.set({})

    await t.test(`the login ends during the upload, and comes back elsewhere, by the page's ${way}`, async () => {
      rig.set({ upload: 'waits', ownLogin: true })
      const uploads = world.begun.size
      const id = await rig.start(await rig.addWork(video), draft)
      await until('a part of the video', () => world.begun.size > uploads)
      world.expire(platform)
      rig.set({ ownLogin: true })
      const { status, message } = await rig.rest(id)
      assert.equal(status, 'login_required', message)
      assert.match(message, /登录|扫码/)
      own.name = `${own.name}  铺` // people give themselves other names
      world.change(platform, own.uid)
      await until('it goes on', async () => {
        const waits = (await rig.delivery(id)).status === 'login_required'
        // Refused when the delivery has just gone on. A page that is slow to load leaves a check open: there is another.
        if (waits && (await account()).loginStatus !== 'logged_in')
          await call('checkPlatformAccount', accountId).catch(() => {})
        return !waits
      })
      let delivery = await goOn(rig, id)
      if (delivery.preparedForReview) delivery = await approve(rig, delivery)
      assert.deepEqual([delivery.status, world.posts.map(({ uid }) => uid)], ['published', [own.uid]], delivery.message)
      await rig.settle(delivery)
    })

    await t.test(`a namesake gets nothing, by the page's ${way}`, async () => {
      const theirs = other.name
      other.name = own.name
      world.change(platform, other.uid)
      const delivery = await rig.publish(await rig.addWork(video), draft)
      assert.deepEqual([delivery.status, world.posts.length], ['login_required', 0], delivery.message)
      assert.match(delivery.message, /当前登录的是“.*1002/)
      other.name = theirs
      world.change(platform, own.uid)
      await rig.settle(delivery)
    })

    await t.test(`the user agrees, and presses the platform's own button as well, by the page's ${way}`, async () => {
      const looked = await rig.publish(await rig.addWork(video), draft, { look: true })
      rig.set({ answer: 3000 })
      await rig.followed()
      const published = approve(rig, looked)
      await until('our post', () => world.posts.length === 1)
      world.press(platform, BUTTONS[platform])
      const { status, message } = await published
      assert.deepEqual([status, world.posts.length], ['published', 1], message)
      world.posts.length = 0
    })

    // The services of two platforms leave nothing on their pages that could be put right there.
    if (way === 'form')
      await t.test(
        'the user puts right what the platform refuses, and posts it there once, whatever its page says',
        async () => {
          const looked = await rig.publish(await rig.addWork(video), draft, { look: true })
          const window = rig.windows.findLast(one => one.purpose === 'publishing')!
          const press = async (change: Partial<Scenario>) => {
            rig.set(change)
            await rig.followed()
            world.press(platform, BUTTONS[platform])
          }
          const before = world.attempts.length
          const refusal = { code: 21, message: '标题含敏感词' }
          await press({ refusal })
          await until('the refusal of theirs', async () => /没有接受/.test((await rig.delivery(looked.id)).message))
          // The page says for a while what was wrong: so long nothing leaves it.
          await until('the refusal of ours', async () => {
            const { status, preparedForReview } = await rig.delivery(looked.id)
            if (status === 'review' && preparedForReview)
              await call('approvePublish', looked.id, { confirm: true, platformReviewed: true })
            else if (status === 'review') await call('resumePublish', looked.id)
            return window.posted === 'refused' && world.attempts.length === before + 2
          })
          await press({ answer: 'cut' })
          await until('the post', () => world.posts.length === 1)
          await press({})
          await rig.followed()
          const delivery = await rig.rest(looked.id, 'submitting')
          assert.deepEqual([world.attempts.length - before, world.posts.length], [3, 1], delivery.message)
          await rig.settle(delivery)
        },
      )

    await t.test(`the user looks around, and presses the platform's own button, by the page's ${way}`, async () => {
      // Where posts go then is known to nobody but the page.
      rig.set({ moved: way === 'form' })
      const looked = await rig.publish(await rig.addWork(video), draft, { look: true })
      assert.equal(looked.preparedForReview, true, looked.message)
      const { id } = looked
      const window = rig.windows.findLast(one => one.purpose === 'publishing')!
      const { url } = window
      world.press(platform, '首页')
      await until('another page', () => window.url !== url)
      await approve(rig, looked)
      const again = await goOn(rig, id)
      assert.deepEqual([again.preparedForReview, world.posts.length], [true, 0], again.message)
      world.press(platform, BUTTONS[platform])
      await until('it is known', async () => (await rig.delivery(id)).status !== 'review')
      await assert.rejects(call('resumePublish', id), /不能重复发布/)
      const delivery = await rig.delivery(id)
      if (delivery.status === 'unknown') assert.match(delivery.message, /作品列表|正在等待官方结果/)
      else assert.equal(delivery.status, 'published')
      await until('the post', () => world.posts.length === 1)
      await rig.settle(delivery)
    })
  }
}
