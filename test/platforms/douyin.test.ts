import assert from 'node:assert/strict'
import { after, before, describe, test } from 'node:test'
import type { Scenario } from '../../dev/stand-ins/platforms/scenario.ts'
import { approvePublishReview } from '../../src/desktop/platforms/publish-review.ts'
import type { DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import { aDraft } from './delivery.ts'
import { digest, makeCover, makeVideo, openRig, type Rig } from './rig.ts'

const limit = { timeout: 300_000 }
const later = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000).toISOString()

describe('抖音', () => {
  let rig: Rig
  let portrait: string
  let landscape: string
  let covers: Record<string, string>
  before(async () => {
    rig = await openRig()
    portrait = makeVideo(rig.folder, '540x960')
    landscape = makeVideo(rig.folder, '960x540')
    covers = { up: makeCover(rig.folder, '竖', '900x1200'), wide: makeCover(rig.folder, '横', '1200x900') }
  })
  after(() => rig.end())

  test('what the user chose is what the platform has, once, whichever way it goes', limit, async () => {
    rig.set({ coverPrompt: true })
    const own = { coverIds: { portrait: 'up', landscape: 'wide' } }
    const all = { visibility: 'friends', allowDownload: false, declaration: 'ai', scheduleAt: later } as const
    const description = '水温不是越高越好。 #旧话题\n\n先看豆子'
    const plain = aDraft({ title: '直接发布', description, tags: ['咖啡', '冷门豆子', '咖啡'] })
    const chosen = aDraft({ title: '全部设置', tags: ['咖啡'], ...own }, all)
    const upright = { coverIds: { portrait: 'up', landscape: '' } }
    const ways = [
      rig.open({ draft: plain }, { video: portrait }),
      rig.open({ draft: chosen }, { video: landscape, covers }),
      rig.open({ draft: { ...plain, ...upright }, reviewBeforePublish: true }, { video: portrait, covers }),
      rig.open({ draft: chosen }, { video: landscape, covers, apiEnabled: false }),
    ] as const
    for (const way of ways) way.queue.open()
    await Promise.all(ways.map(way => way.rests()))

    const looked = ways[2]
    assert.deepEqual([looked.delivery.status, looked.delivery.reviewReason], ['review', 'user'])
    console.log(
      ways.map(({ delivery }) => [delivery.status, delivery.message]),
      rig.world.posts.map(p => [p.title, p.text]),
    )
    assert.equal(rig.world.posts.length, 3)
    const approval = approvePublishReview(looked.delivery, { confirm: true, platformReviewed: true })
    looked.host.records.update(looked.delivery.id, { ...approval, status: 'queued' })
    await looked.queue.resume(looked.delivery.id)
    await looked.rests()

    assert.deepEqual(
      ways.map(({ delivery }) => delivery.status),
      Array(4).fill('published'),
    )
    const usual = { visibility: 'public', schedule: null, download: true, declaration: null }
    const first = {
      title: '直接发布',
      text: '水温不是越高越好。 先看豆子 #咖啡 #冷门豆子',
      topics: ['咖啡', '冷门豆子'],
      ...usual,
    }
    const set = { visibility: 'friends', schedule: later, download: false, declaration: 'ai' }
    const second = { title: '全部设置', text: '水温不是越高越好 #咖啡', topics: ['咖啡'], ...set }
    const both = { portrait: digest(covers.up!), landscape: digest(covers.wide!) }
    const expected = [
      { ...first, video: digest(portrait), covers: {} },
      { ...second, video: digest(landscape), covers: both },
      { ...first, video: digest(portrait), covers: { portrait: both.portrait } },
      { ...second, video: digest(landscape), covers: both },
    ]
    const posts = rig.world.posts.map(({ id, platform, uid, more, video, covers, ...post }) => ({
      ...post,
      video: video.sha256,
      covers: Object.fromEntries(Object.entries(covers).map(([kind, cover]) => [kind, cover.sha256])),
    }))
    const sorted = (rows: typeof posts) => rows.map(row => JSON.stringify(row, Object.keys(row).sort())).sort()
    assert.deepEqual(sorted(posts), sorted(expected as typeof posts))
  })

  type End = [status: DeliveryStatus, message: RegExp, posts: number]
  const published: End = ['published', /确认发布|完成发布/, 1]
  const formLate: End = ['review', /请在抖音窗口检查上传、封面和发布设置/, 0]
  const unseen: End = ['unknown', /未收到明确的发布成功提示/, 1]
  /** What goes wrong, how it ends by the page's services and by its form, and from when on nothing more will come. */
  const troubles: [string, Partial<Scenario>, services: End, form: End, hurry?: DeliveryStatus][] = [
    [
      'the upload fails',
      { upload: 'fails' },
      ['review', /抖音SDK上传失败：5001/, 0],
      ['review', /上传失败：服务繁忙/, 0],
    ],
    ['the upload hangs', { upload: 'hangs' }, ['review', /上传超时；尚未发送/, 0], formLate, 'uploading'],
    ['two title fields', { doubled: 'title' }, published, formLate, 'uploading'],
    ['two buttons to publish', { doubled: 'publish' }, published, formLate, 'uploading'],
    ['other modules', { modules: 'doubled' }, ['review', /SDK结构已变化/, 0], published, 'preparing'],
    ['a late notice', { notice: 4000 }, published, published],
    ['an old notice', { oldNotice: true }, published, published],
    ['only an old notice', { oldNotice: true, notice: 'never' }, published, unseen, 'submitting'],
    ['the answer is cut', { answer: 'cut' }, ['unknown', /不会自动重发/, 1], unseen, 'submitting'],
    [
      'a refusal',
      { refusal: { code: 21, message: '今日发布已达上限' } },
      ['unknown', /今日发布已达上限/, 0],
      ['unknown', /未收到明确的发布成功提示/, 0],
      'submitting',
    ],
    [
      'a check before anything else',
      { trouble: 'verify' },
      ['unknown', /不会自动重发/, 0],
      ['login_required', /完成登录或验证/, 0],
      'verification_required',
    ],
    ['a message box', { dialog: 'alert' }, published, published],
  ]
  for (const [name, scenario, services, form, hurry] of troubles)
    test(`${name}: never two posts, and no success that isn't there`, limit, async () => {
      rig.set(scenario)
      for (const [apiEnabled, [status, message, posts]] of [[true, services] as const, [false, form] as const]) {
        const before = rig.world.posts.length
        const { queue, delivery, rests } = rig.open({}, { video: portrait, apiEnabled })
        queue.open()
        await rests(status === 'published' ? undefined : hurry)
        assert.equal(delivery.status, status, delivery.message)
        assert.match(delivery.message, message)
        assert.equal(rig.world.posts.length - before, posts)
        await queue.close()
      }
    })
})
