import assert from 'node:assert/strict'
import { suite, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import type { DraftContent } from '../../src/shared/publishing/draft.ts'
import { bringToEnd } from '../publishing/bring-to-end.ts'
import { until } from '../until.ts'
import { aDraft } from './delivery.ts'
import { digest, makeVideo, openRig } from './rig.ts'
import { type End, everywhere, type Trouble, withstandsPeople } from './troubles.ts'

// Two ledgers decide: what the platform was given, and what the account was charged.

const published: End = ['published', /确认发布/, 1, 'settled']
const unfilled = (message: RegExp): End => ['review', message, 0, 'held']

interface OwnTrouble extends Trouble {
  draft?: DraftContent
}
const words = { title: '手冲咖啡误区', description: '安全验证、上传失败：水温不是越高越好。\n先看豆子', tags: ['咖啡'] }
const draft = aDraft(words)
const refusal = { code: 300002, message: '参数错误' }
const troubles: OwnTrouble[] = [
  {
    name: 'the upload hangs',
    change: { upload: 'hangs' },
    services: unfilled(/视频号上传超时；尚未提交发布/),
    hurry: 'uploading',
  },
  { name: 'other modules', change: { modules: 'doubled' }, services: unfilled(/SDK结构已变化/), hurry: 'preparing' },
  {
    name: 'no right to declare',
    change: { rights: 'few' },
    draft: aDraft(words, { originalStatement: true }),
    services: unfilled(/尚未开放原创声明权限/),
  },
  { name: 'one cover only, and an old notice', change: { version: 'other', oldNotice: true }, form: published },
  { name: 'an answer without a name', change: { nameless: true, notice: 'never' }, services: published },
  {
    name: 'an answer without a name',
    change: { nameless: true, notice: 'never' },
    form: ['unknown', /未收到明确的发布成功提示/, 1, 'held'],
    hurry: 'submitting',
  },
  {
    name: 'a refusal',
    change: { refusal },
    services: ['unknown', /参数错误；请核对作品列表/, 0, 'held'],
    hurry: 'submitting',
  },
]

const as = ({ video, covers, title, text, topics, schedule, declaration, more }: Post) => ({
  title,
  text,
  topics,
  schedule,
  declaration,
  original: more!.postFlag === 1,
  video: video.sha256,
  covers: Object.fromEntries(Object.entries(covers).map(([kind, { sha256 }]) => [kind, sha256])),
})

suite('视频号', { concurrency: true }, () => {
  test('as chosen', async t => {
    const rig = await openRig(t, 'channels')
    const { world, settings, call } = rig
    const upright = makeVideo(rig.folder, '540x960')
    const wide = makeVideo(rig.folder, '960x540')

    const scheduleAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3600_000).toISOString()
    const all = { declaration: 'ai', originalStatement: true, scheduleAt } as const
    rig.set({ coverPrompt: true })
    for (const { video, look = false, apiEnabled = true, chosen = false, cover = false } of [
      { video: wide, chosen: true, cover: true },
      { video: upright, look: true, chosen: true, cover: true },
      { video: wide, look: true, apiEnabled: false, cover: true },
    ])
      await t.test(
        `what the user chose is there, once ${JSON.stringify({ look, apiEnabled, chosen, cover })}`,
        async () => {
          settings.publishing.channelsApiEnabled = apiEnabled
          const work = await rig.addWork(video)
          const portrait = cover ? await rig.addCover(work, 'portrait') : undefined
          const landscape = cover && apiEnabled ? await rig.addCover(work, 'landscape') : undefined
          const coverIds = { portrait: portrait?.id ?? '', landscape: landscape?.id ?? '' }
          let delivery = await rig.publish(work, aDraft({ ...words, coverIds }, chosen ? all : {}), { look })
          if (look) {
            assert.deepEqual(
              [delivery.status, delivery.reviewReason, world.posts.length],
              ['review', 'user', 0],
              delivery.message,
            )
            const { reviewPageToken } = delivery
            await call('approvePublish', delivery.id, { confirm: true, platformReviewed: true, reviewPageToken })
            delivery = await rig.rest(delivery.id)
          }
          const posts = world.posts.map(as)
          await rig.settle(delivery)
          assert.equal(delivery.status, 'published', delivery.message)
          const [{ covers, ...post }, ...others] = posts as [(typeof posts)[0]]
          assert.deepEqual(others, [])
          assert.deepEqual(post, {
            title: words.title,
            text: `${words.description}\n#咖啡`,
            topics: words.tags,
            schedule: chosen ? scheduleAt : null,
            declaration: chosen ? 'ai' : null,
            original: chosen,
            video: digest(video),
          })
          if (portrait) assert.equal(covers.portrait, portrait.sha256)
          assert.equal(covers.landscape, landscape?.sha256)
        },
      )

    await t.test('its form says how far it is', async () => {
      settings.publishing.channelsApiEnabled = false
      rig.set({ uploadTime: 4000 })
      const work = await rig.addWork(upright)
      const { id: portrait } = await rig.addCover(work, 'portrait')
      const id = await rig.start(work, aDraft({ ...words, coverIds: { portrait, landscape: '' } }))
      const said = new Set<string>()
      const { active } = rig.runtime.publisher
      const run = await until('it begins', () => active.get(id))
      for (; active.has(id); await sleep(5)) said.add(run.delivery.message.replace(/\d+%/, '…%'))
      const { status } = await rig.rest(id)
      await rig.settle(await rig.delivery(id))
      rig.set({})
      const steps = [
        '正在核对视频号账号与发布页面',
        '正在后台上传视频号作品',
        '视频正在上传（…%）',
        '视频上传完成，正在准备文案与封面',
        '视频已上传，正在等待视频号准备封面',
        '视频上传完成，正在设置发布封面',
        '正在等待视频号确认发布',
      ]
      assert.deepEqual([status, ...[...said].filter(one => steps.includes(one))], ['published', ...steps])
    })

    for (const apiEnabled of [true, false])
      await t.test(`nobody else's account gets the post ${JSON.stringify({ apiEnabled })}`, async () => {
        settings.publishing.channelsApiEnabled = apiEnabled
        world.change('channels', '1002')
        const id = await rig.start(await rig.addWork(upright), draft)
        const { status, message } = await rig.rest(id)
        assert.deepEqual([status, world.posts.length], ['login_required', 0], message)
        assert.match(message, /当前登录的是“山野骑行”，这条作品要发布到“小满说茶”/)
        // Once the right one is there, it goes on by itself.
        world.change('channels', '1001')
        while ((await rig.delivery(id)).status === 'login_required') await sleep(50)
        const delivery = await rig.rest(id)
        const posts = world.posts.map(({ uid }) => uid)
        await rig.settle(delivery)
        assert.deepEqual([delivery.status, posts], ['published', ['1001']], delivery.message)
      })
  })

  test('in trouble', async t => {
    const rig = await openRig(t, 'channels')
    const { world, settings } = rig
    const upright = makeVideo(rig.folder)
    for (const { name, change, hurry, draft: own = draft, ...ways } of [...troubles, ...everywhere] as OwnTrouble[])
      for (const way of ['services', 'form'] as const) {
        const [status, message, posts, credits] = ways[way] ?? []
        if (!status) continue
        await t.test(`${name}, by the page's ${way}`, async () => {
          settings.publishing.channelsApiEnabled = way === 'services'
          rig.set(change)
          const delivery = await rig.publish(await rig.addWork(upright), own, { hurry })
          const { publishHolds } = await rig.insight()
          const hold = Object.values(publishHolds).find(one => one.delivery_id === delivery.id)
          const arrived = world.posts.length
          rig.set({})
          assert.equal(delivery.status, status, delivery.message)
          assert.match(delivery.message, message!)
          assert.deepEqual([arrived, hold?.status], [posts, credits])
          // Whatever it was: once it is over, the user gets their one post, unless they give up a login that is asked for.
          await bringToEnd(rig.runtime, async () => world.posts.length > 0, { pause: 200 })
          assert.equal(world.posts.length, status === 'login_required' ? 0 : 1)
          world.posts.length = 0
        })
      }
  })

  test('among people', async t => {
    const rig = await openRig(t, 'channels')
    await withstandsPeople(t, rig, { draft, video: makeVideo(rig.folder) })
  })
})
