import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import type { Scenario } from '../../dev/stand-ins/platforms/scenario.ts'
import type { Delivery, DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import type { DraftContent } from '../../src/shared/publishing/draft.ts'
import { until } from '../until.ts'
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
  },
  {
    name: 'a code that is asked for in the page itself',
    change: { trouble: 'verify', check: 'code-in-page' },
    services: asked,
    form: asked,
  },
]

/** Publishes after the user has looked at the filled page and agreed. */
export async function publishSeen(rig: Rig, work: string, draft: DraftContent): Promise<Delivery> {
  const { world, call, rest, publish } = rig
  const { id, message, ...seen } = await publish(work, draft, { look: true })
  const { status, reviewReason, reviewPageToken, reviewDraftSnapshot } = seen
  assert.deepEqual([status, reviewReason, world.posts.length], ['review', 'user', 0], message)
  const approval = { confirm: true, platformReviewed: true, reviewPageToken, reviewDraftSnapshot }
  await call('approvePublish', id, approval)
  return rest(id)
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
