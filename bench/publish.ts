import type { TestContext } from 'node:test'
import { type PlatformId, platformIds, platformMetadata } from '../src/shared/publishing/platforms.ts'
import { aDraft } from '../test/platforms/delivery.ts'
import { makeVideo, openRig } from '../test/platforms/rig.ts'
import { until } from '../test/until.ts'

const LIMIT = 2

/** From the order to the last post: one work to all platforms at once, against the slowest of them alone. */
export default async function publish(): Promise<string> {
  const ends: (() => unknown)[] = []
  const t = { after: (end: () => unknown) => ends.unshift(end) } as unknown as TestContext
  try {
    const { world, call, runtime, addWork, rest, folder } = await openRig(t, platformIds[0], { pace: 1 })
    for (const platform of platformIds.slice(1)) {
      await call('addPlatformAccount', platform)
      world.scan(platform, '1001')
    }
    const accounts = await until('all accounts', async () => {
      const { platformAccounts: found, bilibiliPartitions: partitions } = await runtime.snapshot('p')
      return found.length === platformIds.length && partitions?.length ? found : undefined
    })
    const idOf = (platform: PlatformId) => accounts.find(one => one.platform === platform)!.id
    await call('savePlatformPublishDefaults', idOf('bilibili'), { partitionId: '1020' })
    const video = makeVideo(folder)

    const measure = async (platforms: readonly PlatformId[]) => {
      const work = await addWork(video)
      const draft = aDraft({ accountIds: platforms.map(idOf), tags: ['咖啡'] })
      const started = performance.now()
      const ids = await call('publishWork', work, draft, { billingQuote: { unitPrice: 2, priceVersion: 1 } })
      const ended = await Promise.all(ids.map(id => rest(id)))
      const lost = ended.find(({ status }) => status !== 'published')
      if (lost) throw new Error(`${lost.platform}: ${lost.message}`)
      return (performance.now() - started) / 1000
    }
    await measure(platformIds) // the first time, browsers fill their caches
    const alone: [number, PlatformId][] = []
    for (const platform of platformIds) alone.push([await measure([platform]), platform])
    const [slowest, platform] = alone.sort(([one], [other]) => other - one)[0]!
    const all = await measure(platformIds)
    const { name } = platformMetadata[platform]
    return `${platformIds.length} publications at once: ${all.toFixed(1)} s, the slowest alone (${name}): ${slowest.toFixed(1)} s, ratio ${(all / slowest).toFixed(2)}; aim: at most ${LIMIT}`
  } finally {
    for (const end of ends) await end()
  }
}
