import assert from 'node:assert/strict'
import { suite, test } from 'node:test'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import { NO_ANSWER, PlatformWindow } from '../../src/desktop/browser/platform-window.ts'
import type { BuildStatus } from '../../src/desktop/platforms/engine/api-operations.ts'
import { until } from '../until.ts'
import { aDraft } from './delivery.ts'
import { digest, makeVideo, openRig } from './rig.ts'
import { type End, endsAsTold, publishSeen, type Trouble, withstandsPeople } from './troubles.ts'

type Asked = Parameters<PlatformWindow['call']>

const published: End = ['published', /确认(发布|投稿)/, 1, 'settled']

const troubles: Trouble[] = [
  {
    name: 'the upload fails',
    change: { upload: 'fails' },
    services: ['review', /小红书上传未完成：服务繁忙/, 0, 'held'],
  },
  {
    name: 'a page that posts without asking its own check',
    change: { unchecked: true },
    services: ['review', /小红书编辑器尚未完成投稿预检/, 0, 'held'],
  },
  {
    name: 'what the page has against the post',
    change: { objection: '标题含有不支持的内容' },
    services: ['review', /标题含有不支持的内容/, 0, 'held'],
  },
  {
    name: 'a refusal',
    change: { refusal: { code: 21, message: '标题含有不支持的内容' } },
    form: ['unknown', /小红书提示：.*标题含有不支持的内容；请先核对平台作品列表/, 0, 'held'],
  },
  { name: 'an answer without a code', change: { codeless: true }, services: published },
  { name: 'a button of its own kind', change: { ownButton: true }, form: published },
  {
    name: 'an answer that names no post',
    change: { nameless: true },
    services: ['unknown', /投稿结果未确认（平台代码 0）/, 1, 'held'],
    hurry: 'submitting',
  },
]

const usual = { visibility: 'public', declaration: '', allowComment: true, originalStatement: false }

suite('小红书', { concurrency: true }, () => {
  test('as chosen', async t => {
    const rig = await openRig(t, 'xiaohongshu')
    const { world, settings, call, accountId } = rig
    const upright = makeVideo(rig.folder, '540x960')
    const wide = makeVideo(rig.folder, '960x540')

    const as = ({ video, covers, more, ...post }: Post) => {
      const { title, text, topics, visibility, schedule, declaration } = post
      const { original, comments } = more as { original: boolean; comments: boolean }
      const sent = Object.fromEntries(Object.entries(covers).map(([kind, cover]) => [kind, cover.sha256]))
      return {
        title,
        text,
        topics,
        visibility,
        schedule,
        declaration,
        original,
        comments,
        video: video.sha256,
        covers: sent,
      }
    }

    await t.test('what the user chose is what the platform has, once, whichever way it goes', async () => {
      const scheduleAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000).toISOString()
      const words = {
        title: '手冲咖啡',
        description: '水温不是越高越好。\n视频\n请完成安全验证，正在上传\n#咖啡 #器具',
        tags: ['咖啡', '器具'],
      }
      const all = { visibility: 'friends', declaration: 'ai', allowComment: false, originalStatement: false }
      for (const { video, look = false, creatorApiEnabled = true, chosen = usual, cover = false, schedule = '' } of [
        { video: upright },
        { video: wide, chosen: all, cover: true, schedule: scheduleAt },
        { video: wide, look: true, cover: true },
        { video: upright, look: true, chosen: all, schedule: scheduleAt },
        { video: upright, creatorApiEnabled: false, cover: true },
        { video: wide, creatorApiEnabled: false, look: true },
      ]) {
        settings.publishing.creatorApiEnabled = creatorApiEnabled
        await call('savePlatformPublishDefaults', accountId, chosen)
        const work = await rig.addWork(video)
        const shape = video === upright ? 'portrait' : 'landscape'
        const own = cover ? await rig.addCover(work, shape) : undefined
        const coverIds = { portrait: '', landscape: '', ...(own && { [shape]: own.id }) }
        const draft = aDraft({ ...words, coverIds }, { scheduleAt: schedule })
        const delivery = await (look ? publishSeen(rig, work, draft) : rig.publish(work, draft))
        assert.equal(delivery.status, 'published', delivery.message)
        const [post, ...others] = world.posts.map(as)
        assert.deepEqual(others, [])
        const { covers, text, ...rest } = post!
        assert.deepEqual(rest, {
          title: words.title,
          topics: words.tags,
          schedule: schedule || null,
          visibility: chosen.visibility,
          declaration: chosen.declaration || null,
          original: false,
          comments: chosen.allowComment,
          video: digest(video),
        })
        assert.equal(
          text.replace(/\s+/g, ' '),
          '水温不是越高越好。 视频 请完成安全验证，正在上传 #咖啡[话题]# #器具[话题]#',
        )
        if (own) assert.deepEqual(covers, { [shape]: own.sha256 })
        else assert.deepEqual(Object.keys(covers), creatorApiEnabled ? [shape] : [])
        await rig.settle(delivery)
      }
    })

    await t.test('whoever is logged out is asked to log in, and then it goes on by itself', async () => {
      settings.publishing.creatorApiEnabled = true
      world.expire('xiaohongshu')
      let delivery = await rig.publish(await rig.addWork(upright), aDraft(), { hurry: 'preparing' })
      assert.deepEqual([delivery.status, delivery.message], ['login_required', '请打开小红书窗口完成登录，再继续'])
      await until('its code', () => rig.windows.at(-1)!.call('enterScanMode', undefined, { readOnly: true }))
      world.scan('xiaohongshu', '1001')
      await until('the login', async () => (await rig.delivery(delivery.id)).status !== 'login_required')
      delivery = await rig.rest(delivery.id)
      assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
      await rig.settle(delivery)
    })

    await t.test('the way is free for the post, though the page answers late once it is written', async t => {
      const { call: usual } = PlatformWindow.prototype
      const written = new Set<string>()
      t.mock.method(PlatformWindow.prototype, 'call', async function (this: PlatformWindow, ...asked: Asked) {
        const { op, jobId = '' } = (asked[1] ?? {}) as { op?: string; jobId?: string }
        if (op !== 'buildStatus') return usual.apply(this, asked)
        if (written.has(jobId)) throw Object.assign(new Error('late'), { code: NO_ANSWER })
        const answer = (await usual.apply(this, asked)) as BuildStatus
        if (answer.phase === 'complete') written.add(jobId)
        return answer
      })
      const delivery = await rig.publish(await rig.addWork(upright), aDraft())
      assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
      await rig.settle(delivery)
    })
  })

  test('in trouble', async t => {
    const rig = await openRig(t, 'xiaohongshu')
    await endsAsTold(t, rig, { troubles, usual, draft: aDraft(), video: makeVideo(rig.folder) })
  })

  test('among people', async t => {
    const rig = await openRig(t, 'xiaohongshu')
    await withstandsPeople(t, rig, { usual, draft: aDraft(), video: makeVideo(rig.folder) })
  })
})
