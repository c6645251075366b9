// What platforms and people do while a post is on its way: checks, refusals, lost answers, a page that its user corrects.
// On every platform, by its services and by its form, the user then goes on to the end, and both ledgers are audited.
import { appendFileSync } from 'node:fs'
import type { TestContext } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Delivery, DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import { platformIds } from '../../src/shared/publishing/platforms.ts'
import { aDraft } from '../../test/platforms/delivery.ts'
import { makeVideo, openRig, type Rig } from '../../test/platforms/rig.ts'
import { BUTTONS } from '../../test/platforms/troubles.ts'
import { until } from '../../test/until.ts'
import type { Platform, Scenario } from '../stand-ins/platforms/scenario.ts'

const [minutes, lanes, results, seed] = process.argv.slice(2) as [string, string, string, string]
const { FAULTS_PLATFORM } = process.env
const waiting = platformIds.filter(id => !FAULTS_PLATFORM || id === FAULTS_PLATFORM)
/** As many platforms at a time as there are lanes; each has its share of the minutes. */
const share = (Number(minutes) * 60_000 * Math.min(Number(lanes), waiting.length)) / waiting.length

interface Trouble {
  change: Partial<Scenario>
  /** Nobody comes before the application has given up waiting in this status. */
  late?: DeliveryStatus
  /** The user presses the platform's own button as well. */
  presses?: true
}

const refusal = { code: 21, message: '标题含敏感词，请修改' }
const troubles: Record<string, Trouble> = {
  none: { change: {} },
  'a check in a frame': { change: { trouble: 'verify-on-publish', check: 'framed' } },
  'a code that comes late': { change: { trouble: 'verify-on-publish' }, late: 'verification_required' },
  'a refusal': { change: { refusal }, late: 'submitting' },
  'a refusal, put right on the page': { change: { refusal }, presses: true },
  'a lost answer': { change: { answer: 'cut' }, late: 'submitting' },
  'a lost answer, and another press': { change: { answer: 'cut' }, presses: true },
}

/** What the user does with the filled page. */
const LOOKS = ['none', 'looks', 'corrects', 'corrects and says so'] as const

interface Point {
  platform: Platform
  way: 'services' | 'form'
  trouble: string
  look: (typeof LOOKS)[number]
}

const CORRECTION = '，先看豆子'

/** Publishes one work through all that, and answers what is wrong in the end. */
async function walk(rig: Rig, video: string, { platform, way, trouble, look }: Point): Promise<string[]> {
  const { world, call } = rig
  const { change, late, presses } = troubles[trouble]!
  rig.useServices(way === 'services')
  rig.set({})
  const looks = look !== 'none'
  const id = await rig.start(await rig.addWork(video), aDraft({ tags: ['咖啡'] }), { look: looks })
  const now = () => rig.delivery(id)
  let isCorrected = false
  const approve = ({ reviewPageToken }: Delivery, platformReviewed: boolean) =>
    call('approvePublish', id, { confirm: true, platformReviewed, reviewPageToken })
  if (looks) {
    const shown = await rig.rest(id)
    if (!shown.preparedForReview) return [`not prepared: ${shown.message}`]
    if (look !== 'looks') {
      world.write(platform, CORRECTION)
      await rig.followed()
      isCorrected = true
    }
    rig.set(change)
    await rig.followed()
    await approve(shown, look === 'corrects and says so')
  } else rig.set(change)

  const attempts = world.attempts.length
  if (late) await rig.rest(id, late)
  else if (trouble !== 'none') {
    await until('it is sent', async () => world.attempts.length > attempts || !rig.runtime.publisher.active.has(id))
    await sleep(2000)
  }
  rig.set({})
  await rig.followed()
  if (presses) {
    world.press(platform, BUTTONS[platform])
    await rig.followed()
  }

  /** The user goes on until it is out, and looks at the platform before they say whether it is. */
  for (let steps = 0; steps < 12; steps++) {
    const delivery = await rig.rest(id, 'submitting')
    const { status, preparedForReview } = delivery
    if (status === 'published') break
    if (status === 'unknown') {
      await call('reconcilePublish', id, world.posts.length > 0).catch(() => {})
      if (!world.posts.length) isCorrected = false // a new window, which is looked at again
    } else if (preparedForReview) await approve(delivery, steps > 0)
    else {
      await call('resumePublish', id)
      if (way === 'services') isCorrected = false // its page is written anew, and looked at again
    }
  }
  await sleep(500)
  const { status, message } = await now()
  const hold = Object.values((await rig.insight()).publishHolds).find(one => one.delivery_id === id)
  const [post] = world.posts
  const isKept = !!post?.text.includes(CORRECTION) || !isCorrected
  return [
    ...(status === 'published' ? [] : [`left ${status}: ${message}`]),
    ...(world.posts.length === 1 ? [] : [`POSTED ${world.posts.length} times`]),
    ...(hold?.status === 'settled' ? [] : [`credits ${hold?.status}`]),
    ...(isKept ? [] : ['CORRECTION LOST']),
  ]
}

const ways = ['services', 'form'] as const
const order = (point: Point) => {
  let sum = Number(seed)
  for (const letter of JSON.stringify(point)) sum = (sum * 31 + letter.charCodeAt(0)) % 9973
  return sum
}

async function tryOut(platform: Platform): Promise<void> {
  const end = Date.now() + share
  const afters: (() => unknown)[] = []
  const rig = await openRig(
    { after: (work: () => unknown) => afters.unshift(work) } as unknown as TestContext,
    platform,
  )
  const video = makeVideo(rig.folder)
  if (platform === 'bilibili') {
    await rig.call('refreshBilibiliPartitions', rig.accountId)
    await rig.call('savePlatformPublishDefaults', rig.accountId, { partitionId: '1020', visibility: 'public' })
  }
  if (platform === 'xiaohongshu')
    // its form is left to the user where a work says that it was made by a model
    await rig.call('savePlatformPublishDefaults', rig.accountId, { visibility: 'public', declaration: '' })
  const points = ways.flatMap(way =>
    Object.keys(troubles).flatMap(trouble => LOOKS.map(look => ({ platform, way, trouble, look }))),
  )
  for (const point of points.sort((one, other) => order(one) - order(other))) {
    if (Date.now() > end) break
    const started = Date.now()
    const wrong = await walk(rig, video, point).catch((error: Error) => [error.message])
    const seconds = Math.round((Date.now() - started) / 1000)
    appendFileSync(results, `${JSON.stringify({ point, met: true, wrong, seconds })}\n`)
    for (const { id, status } of (await rig.runtime.snapshot('p')).publishing.deliveries)
      if (status !== 'published' && status !== 'canceled') await rig.call('cancelPublish', id).catch(() => {})
    rig.world.posts.length = 0
  }
  for (const after of afters) await after()
}

const next = async () => {
  for (let platform = waiting.shift(); platform; platform = waiting.shift()) await tryOut(platform)
}
await Promise.all(Array.from({ length: Number(lanes) }, next))
process.exit()
