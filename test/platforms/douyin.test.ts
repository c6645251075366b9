import assert from 'node:assert/strict'
import { suite, test } from 'node:test'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import { aDraft } from './delivery.ts'
import { digest, makeVideo, openRig } from './rig.ts'
import { type End, everywhere, type Trouble, withstandsPeople } from './troubles.ts'

// Two ledgers decide: what the platform was given, and what the account was charged.

const published: End = ['published', /确认发布|完成发布/, 1, 'settled']
const formLate: End = ['review', /请在抖音窗口检查上传、封面和发布设置/, 0, 'held']
const otherForm: End = ['review', /平台尚未就绪，请检查后再继续/, 0, 'held']
const unseen: End = ['unknown', /未收到明确的发布成功提示/, 1, 'held']
const unasked: End = ['unknown', /请核对平台作品列表，不会自动重发/, 1, 'held']

const refusal = { code: 21, message: '今日发布已达上限' }
const troubles: Trouble[] = [
  {
    name: 'the upload fails',
    change: { upload: 'fails' },
    services: ['review', /抖音SDK上传失败：5001/, 0, 'held'],
    form: ['review', /抖音提示：上传失败：服务繁忙/, 0, 'held'],
  },
  {
    name: 'the upload hangs',
    change: { upload: 'hangs' },
    services: ['review', /抖音接口上传超时；尚未发送发布请求/, 0, 'held'],
    form: formLate,
    hurry: 'uploading',
  },
  { name: 'two title fields', change: { doubled: 'title' }, form: otherForm, hurry: 'uploading' },
  { name: 'two buttons to publish', change: { doubled: 'publish' }, form: otherForm, hurry: 'uploading' },
  {
    name: 'other modules',
    change: { modules: 'doubled' },
    services: ['review', /抖音网页SDK结构已变化/, 0, 'held'],
    hurry: 'preparing',
  },
  { name: 'a late notice', change: { notice: 4000 }, form: published },
  { name: 'an old notice', change: { oldNotice: true }, form: published },
  { name: 'only an old notice', change: { oldNotice: true, notice: 'never' }, services: published },
  { name: 'only an old notice', change: { oldNotice: true, notice: 'never' }, form: unseen, hurry: 'submitting' },
  { name: 'the answer is cut', change: { answer: 'cut' }, services: unasked, form: unseen, hurry: 'submitting' },
  {
    name: 'a refusal',
    change: { refusal },
    services: ['unknown', /今日发布已达上限/, 0, 'held'],
    form: ['unknown', /未收到明确的发布成功提示.*今日发布已达上限/, 0, 'held'],
    hurry: 'submitting',
  },
  {
    name: 'a check before anything else',
    change: { trouble: 'verify' },
    services: ['login_required', /请登录抖音后继续接口发布/, 0, 'held'],
    form: ['login_required', /请放大发布画面完成登录或验证/, 0, 'held'],
  },
]

suite('抖音', { concurrency: true }, () => {
  test('as chosen', async t => {
    const rig = await openRig(t)
    const { world, settings, call } = rig
    const upright = makeVideo(rig.folder, '540x960')
    const wide = makeVideo(rig.folder, '960x540')

    const as = ({ video, covers, ...post }: Post) => {
      const { title, text, topics, visibility, schedule, download, declaration } = post
      const sent = Object.fromEntries(Object.entries(covers).map(([kind, cover]) => [kind, cover.sha256]))
      return { title, text, topics, visibility, schedule, download, declaration, video: video.sha256, covers: sent }
    }

    await t.test('what the user chose is what the platform has, once, whichever way it goes', async () => {
      rig.set({ coverPrompt: true })
      const scheduleAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000).toISOString()
      const all = { visibility: 'friends', allowDownload: false, declaration: 'ai', scheduleAt } as const
      const words = {
        title: '手冲咖啡',
        description: '安全验证、上传失败：水温不是越高越好。\n先看豆子',
        tags: ['咖啡', '冷门豆子'],
      }
      for (const { video, look = false, apiEnabled = true, chosen = false, cover = false } of [
        { video: upright },
        { video: wide, chosen: true, cover: true },
        { video: wide, look: true },
        { video: upright, look: true, chosen: true, cover: true },
        { video: upright, apiEnabled: false, cover: true },
      ]) {
        settings.publishing.douyinApiEnabled = apiEnabled
        const work = await rig.addWork(video)
        const [portrait, landscape] = cover
          ? [await rig.addCover(work, 'portrait'), await rig.addCover(work, 'landscape')]
          : []
        const coverIds = { portrait: portrait?.id ?? '', landscape: landscape?.id ?? '' }
        let delivery = await rig.publish(work, aDraft({ ...words, coverIds }, chosen ? all : {}), { look })
        if (look) {
          assert.deepEqual([delivery.status, delivery.reviewReason, world.posts.length], ['review', 'user', 0])
          await call('approvePublish', delivery.id, { confirm: true, platformReviewed: true })
          delivery = await rig.rest(delivery.id)
        }
        assert.equal(delivery.status, 'published', delivery.message)
        const { visibility, allowDownload, declaration, scheduleAt: schedule } = { ...delivery.draft.settings }
        assert.deepEqual(world.posts.map(as), [
          {
            title: words.title,
            text: '安全验证、上传失败：水温不是越高越好。 先看豆子 #咖啡 #冷门豆子',
            topics: words.tags,
            visibility,
            schedule: schedule || null,
            download: allowDownload,
            declaration: declaration || null,
            video: digest(video),
            covers: portrait && landscape ? { portrait: portrait.sha256, landscape: landscape.sha256 } : {},
          },
        ])
        if (chosen) assert.deepEqual({ visibility, allowDownload, declaration, scheduleAt: schedule }, all)
        await rig.settle(delivery)
      }
    })
  })

  test('in trouble', async t => {
    const rig = await openRig(t)
    const { world, settings } = rig
    const upright = makeVideo(rig.folder)
    for (const { name, change, hurry, ...ways } of [...troubles, ...everywhere])
      for (const way of ['services', 'form'] as const) {
        const [status, message, posts, credits] = ways[way] ?? []
        if (!status) continue
        await t.test(`${name}, by the page's ${way}`, async () => {
          settings.publishing.douyinApiEnabled = way === 'services'
          rig.set(change)
          const work = await rig.addWork(upright)
          const delivery = await rig.publish(work, aDraft(), { hurry })
          const { publishHolds } = await rig.insight()
          const hold = Object.values(publishHolds).find(one => one.delivery_id === delivery.id)
          const arrived = world.posts.length
          rig.set({})
          await rig.settle(delivery)
          assert.equal(delivery.status, status, delivery.message)
          assert.match(delivery.message, message!)
          assert.deepEqual([arrived, hold?.status], [posts, credits])
        })
      }
  })

  test('among people', async t => {
    const rig = await openRig(t)
    await withstandsPeople(t, rig, { draft: aDraft(), video: makeVideo(rig.folder) })
  })
})
