import assert from 'node:assert/strict'
import { suite, type TestContext, test } from 'node:test'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import { aDraft } from './delivery.ts'
import { digest, makeVideo, openRig } from './rig.ts'
import { type End, endsAsTold, publishSeen, type Trouble, withstandsPeople } from './troubles.ts'

const published: End = ['published', /已确认投稿|已接收稿件/, 1, 'settled']
const troubles: Trouble[] = [
  {
    name: 'the upload fails',
    change: { upload: 'fails' },
    services: ['review', /B站上传未完成：服务繁忙/, 0, 'held'],
  },
  {
    name: 'an account without rights of its own, and a list of partitions that has moved',
    change: { rights: 'few', catalogue: 'redirected' },
    services: published,
    form: published,
  },
  {
    name: 'a setting that the account has not',
    change: { rights: 'few' },
    chosen: { allowComment: false },
    givesUp: true,
    services: ['review', /B站账号暂不支持设置：allowComment/, 0, 'held'],
  },
  {
    name: 'five posts a day',
    change: { refusal: { code: 21125, message: '今日投稿已达上限' } },
    services: ['review', /每天最多投稿5个稿件.*次日再发布/, 0, 'held'],
  },
  {
    name: 'five posts a day, and no other day',
    change: { refusal: { code: 21125, message: '今日投稿已达上限' } },
    services: ['review', /次日再发布/, 0, 'held'],
    givesUp: true,
  },
  {
    name: 'only an old notice',
    change: { oldNotice: true, notice: 'never' },
    form: ['unknown', /未收到B站明确的投稿成功回执/, 1, 'held'],
    hurry: 'submitting',
  },
]

const words = {
  title: '手冲咖啡',
  description: '水温不是越高越好。\n请完成安全验证，上传失败',
  tags: ['咖啡', '冷门豆子'],
}
const usual = { partitionId: '1020', visibility: 'public' }

async function openWithPartitions(t: TestContext) {
  const rig = await openRig(t, 'bilibili')
  await rig.call('refreshBilibiliPartitions', rig.accountId)
  return rig
}

suite('哔哩哔哩', { concurrency: true }, () => {
  test('as chosen', async t => {
    const rig = await openWithPartitions(t)
    const { world, settings, call, accountId } = rig
    const upright = makeVideo(rig.folder, '540x960')
    const wide = makeVideo(rig.folder, '960x540')
    const all = {
      partitionId: '1010',
      visibility: 'private',
      creationStatementId: '1',
      watermark: true,
      allowComment: false,
      allowDanmaku: false,
      selectedComments: true,
      dolby: true,
      hiRes: true,
      hideFromProfile: true,
      dynamicText: '新',
    }
    const given = ({ title, text, topics, visibility, schedule, more, video }: Post) => {
      const { human_type2: partition, creation_statement, copyright } = more as Record<string, { id: number }>
      return {
        title,
        text,
        topics,
        visibility,
        schedule,
        video: video.sha256,
        partition,
        copyright,
        statement: creation_statement!.id,
      }
    }

    await t.test('what the user chose is what the platform has, once, whichever way it goes', async () => {
      const later = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000).toISOString()
      for (const {
        video,
        look = false,
        form = false,
        chosen = usual,
        cover = false,
        scheduleAt = '',
        declaration = '' as const,
      } of [
        { video: wide },
        { video: upright, chosen: all, cover: true, scheduleAt: later },
        { video: wide, look: true, cover: true },
        {
          video: upright,
          form: true,
          cover: true,
          chosen: { ...usual, visibility: 'private', copyright: 'repost', creationStatementId: '-2' },
        },
        { video: wide, look: true, declaration: 'original' as const },
      ]) {
        rig.set({ coverPrompt: true })
        settings.publishing.creatorApiEnabled = !form
        await call('savePlatformPublishDefaults', accountId, chosen)
        const work = await rig.addWork(video)
        const own = cover ? await rig.addCover(work, 'landscape') : undefined
        const draft = aDraft(
          { ...words, coverIds: { portrait: '', landscape: own?.id ?? '' } },
          { scheduleAt, declaration, platforms: { bilibili: { source: '自家频道' } } },
        )
        const delivery = await (look ? publishSeen(rig, work, draft) : rig.publish(work, draft))
        assert.equal(delivery.status, 'published', delivery.message)
        assert.equal(delivery.creatorPublicationMode === 'api', !form && !declaration)
        assert.deepEqual(world.posts.map(given), [
          {
            title: words.title,
            text: words.description,
            topics: words.tags,
            video: digest(video),
            visibility: chosen.visibility,
            schedule: scheduleAt || null,
            copyright: form ? 2 : 1,
            partition: Number(chosen.partitionId),
            statement: form ? -2 : chosen === all ? 1 : -1,
          },
        ])
        const { covers, more } = world.posts[0]!
        const { width, height } = covers.landscape!
        assert.ok(Math.abs(width / height - 16 / 9) < 0.02 && covers.fourThree)
        if (chosen === all) {
          const { up_close_reply, up_close_danmu, up_selection_reply, dolby, lossless_music, space_hidden, dynamic } =
            more as Record<string, unknown>
          const switches = [up_close_reply, up_close_danmu, up_selection_reply, dolby, lossless_music, space_hidden]
          assert.deepEqual([...switches, dynamic], [1, 1, 1, 1, 1, 1, '新'])
        }
        await rig.settle(delivery)
      }
    })
  })

  test('in trouble', async t => {
    const rig = await openWithPartitions(t)
    await endsAsTold(t, rig, { troubles, usual, draft: aDraft(words), video: makeVideo(rig.folder, '960x540') })
  })

  test('among people', async t => {
    const rig = await openWithPartitions(t)
    await withstandsPeople(t, rig, { usual, draft: aDraft(words), video: makeVideo(rig.folder) })
  })
})
