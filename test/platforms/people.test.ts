import { test } from 'node:test'
import type { PlatformId } from '../../src/shared/publishing/platforms.ts'
import { aDraft } from './delivery.ts'
import { makeVideo, openRig } from './rig.ts'
import { withstandsPeople } from './troubles.ts'

const platforms = (process.env.ONLY?.split(',') ?? [
  'douyin',
  'kuaishou',
  'channels',
  'xiaohongshu',
  'bilibili',
]) as PlatformId[]
const usual: Partial<Record<PlatformId, object>> = {
  bilibili: { partitionId: '1020' },
  xiaohongshu: { declaration: '', originalStatement: false },
}
const draft = aDraft({ title: '手冲咖啡误区', tags: ['咖啡'] })

// Most of it is waiting, so all five do it at once.
test('people', { concurrency: true }, async t => {
  await Promise.all(
    platforms.map(platform =>
      t.test(platform, async t => {
        const rig = await openRig(t, platform)
        if (platform === 'bilibili') await rig.call('refreshBilibiliPartitions', rig.accountId)
        const defaults = usual[platform]
        if (defaults) await rig.call('savePlatformPublishDefaults', rig.accountId, defaults)
        await withstandsPeople(t, rig, { platform, draft, video: makeVideo(rig.folder, '960x540') })
      }),
    ),
  )
})
