import assert from 'node:assert/strict'
import { suite, test } from 'node:test'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import type { KuaishouPageState } from '../../src/desktop/platforms/kuaishou/page-state.ts'
import { until } from '../until.ts'
import { aDraft } from './delivery.ts'
import { digest, makeVideo, openRig } from './rig.ts'
import { type End, endsAsTold, publishSeen, type Trouble, withstandsPeople } from './troubles.ts'

const published: End = ['published', /确认发布|完成发布/, 1, 'settled']
const unseen: End = ['unknown', /未收到明确的发布成功提示/, 1, 'held']

const troubles: Trouble[] = [
  {
    name: 'the upload fails',
    change: { upload: 'fails' },
    services: ['review', /快手SDK上传失败/, 0, 'held'],
    form: ['review', /快手提示：上传失败/, 0, 'held'],
  },
  {
    name: 'a video that is too large',
    change: { limits: { size: 1000 } },
    services: ['review', /视频文件超过快手的大小限制/, 0, 'held'],
  },
  {
    name: 'two hosts of the scripts are down, and parts of the video are refused twice',
    change: { deadHosts: 2, upload: 'stumbles' },
    services: published,
    form: published,
  },
  {
    name: 'all hosts of the scripts are down',
    change: { deadHosts: 4 },
    services: ['review', /多个静态资源节点均不可用；尚未上传或提交/, 0, 'held'],
  },
  {
    name: 'the services have moved',
    change: { moved: true },
    services: ['review', /快手发布页面组件已变化/, 0, 'held'],
  },
  { name: 'isolated services', change: { isolated: true }, services: published },
  {
    name: 'nobody says by which services',
    change: { isolated: 'unsaid' },
    services: ['review', /快手发布模式配置未能确认/, 0, 'held'],
  },
  { name: 'a cover that is asked for', change: { demand: 'cover' }, services: published, form: published },
  { name: 'a survey and a guide', change: { survey: 'framed', guide: true }, form: published },
  {
    name: 'a survey that stays',
    change: { survey: 'stuck' },
    services: published,
    form: ['review', /快手满意度调查未能安全关闭/, 0, 'held'],
  },
  {
    name: 'only an old notice',
    change: { oldNotice: true, notice: 'never' },
    form: unseen,
    hurry: 'submitting',
  },
  {
    name: 'the answer is cut',
    change: { answer: 'cut' },
    services: ['unknown', /未收到明确回执；请查看平台作品列表，不会自动重发/, 1, 'held'],
    hurry: 'submitting',
  },
  {
    name: 'a check before anything else',
    change: { trouble: 'verify' },
    services: ['login_required', /请打开快手窗口完成登录或验证/, 0, 'held'],
    form: ['login_required', /请在快手窗口扫码、完成验证/, 0, 'held'],
  },
]

const words = { title: '手冲咖啡', description: '水温不是越高越好。\n安全验证，上传失败', tags: ['咖啡', '豆子'] }

suite('快手', { concurrency: true }, () => {
  test('in trouble', async t => {
    const rig = await openRig(t, 'kuaishou')
    await endsAsTold(t, rig, { troubles, draft: aDraft(words), video: makeVideo(rig.folder) })
  })

  test('as chosen', async t => {
    const rig = await openRig(t, 'kuaishou')
    const { world, call } = rig
    const upright = makeVideo(rig.folder, '540x960')
    const wide = makeVideo(rig.folder, '960x540')

    const given = ({ text, topics, visibility, schedule, download, declaration, more, video, covers }: Post) => ({
      text: text.split('\n').filter(Boolean),
      topics,
      visibility,
      schedule,
      download,
      declaration,
      sameFrame: more?.sameFrame,
      nearby: more?.nearby,
      video: video.sha256,
      covers: Object.fromEntries(Object.entries(covers).map(([kind, cover]) => [kind, cover.sha256])),
    })

    await t.test('what the user chose is what the platform has, once, whichever way it goes', async () => {
      const scheduleAt = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000).toISOString()
      const grants = { allowDownload: false, allowSameFrame: false, showNearby: false }
      const said = { visibility: 'friends', declaration: 'ai' } as const
      for (const { video, way, look = false, version = 'usual', chosen = {}, cover = false } of [
        { video: upright, way: 'api' },
        { video: wide, way: 'api', chosen: { ...grants, scheduleAt }, cover: true },
        { video: upright, way: 'dom', chosen: { ...said, ...grants, scheduleAt }, cover: true },
        { video: wide, way: 'dom', look: true, version: 'other', chosen: grants, cover: true },
      ] as const) {
        rig.set({ version })
        const work = await rig.addWork(video)
        const covers = [await rig.addCover(work, 'portrait'), await rig.addCover(work, 'landscape')]
        const coverIds = { portrait: covers[0]!.id, landscape: covers[1]!.id }
        const draft = aDraft({ ...words, ...(cover && { coverIds }) }, chosen)
        const delivery = await (look ? publishSeen(rig, work, draft) : rig.publish(work, draft))
        assert.deepEqual(
          [delivery.status, delivery.kuaishouPublicationMode ?? 'dom'],
          ['published', way],
          delivery.message,
        )
        const kind = video === upright ? 'portrait' : 'landscape'
        const body = way === 'api' ? ['水温不是越高越好。 安全验证，上传失败'] : words.description.split('\n')
        assert.deepEqual(world.posts.map(given), [
          {
            text: [words.title, ...body, '#咖啡 #豆子'],
            topics: words.tags,
            visibility: 'public',
            declaration: null,
            schedule: null,
            download: true,
            sameFrame: true,
            nearby: true,
            ...('scheduleAt' in chosen && { schedule: scheduleAt }),
            ...('visibility' in chosen && said),
            ...('showNearby' in chosen && { download: false, sameFrame: false, nearby: false }),
            video: digest(video),
            covers: cover ? { [kind]: covers[video === upright ? 0 : 1]!.sha256 } : {},
          },
        ])
        await rig.settle(delivery)
      }
    })

    await t.test('a declaration that is asked for is made in the form', async () => {
      rig.set({ demand: 'declaration' })
      const { id, message } = await rig.publish(await rig.addWork(upright), aDraft(words))
      assert.match(message, /需完成声明。请点击继续，在快手发布页面选择作者声明/)
      const refused = world.attempts.length
      await call('resumePublish', id)
      assert.equal((await rig.rest(id)).message, '快手要求填写作者声明，请选择后继续')
      const window = rig.windows.at(-1)!
      const press = (script: string, argument?: unknown) => window.call(script, argument, { readOnly: true })
      await press('fillSettings', { ...aDraft().settings, declaration: 'ai' })
      await until('the choice', async () => {
        await press('chooseDeclaration')
        return ((await press('pageProbe')) as KuaishouPageState).settings.declaration.value
      })
      await call('resumePublish', id)
      const delivery = await rig.rest(id)
      const { length } = world.attempts
      assert.deepEqual([delivery.status, world.posts[0]?.declaration, length], ['published', 'ai', refused + 1])
      await rig.settle(delivery)
    })

    await t.test('two accounts at once get one post each', async () => {
      rig.set({})
      await call('addPlatformAccount', 'kuaishou')
      world.scan('kuaishou', '1002')
      const ids = await until('both', async () => {
        const { platformAccounts } = await rig.runtime.snapshot('p')
        return platformAccounts.length === 2 ? platformAccounts.map(({ id }) => id) : undefined
      })
      const price = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
      const deliveries = await call(
        'publishWork',
        await rig.addWork(upright),
        { ...aDraft(words), accountIds: ids },
        price,
      )
      for (const id of deliveries) assert.equal((await rig.rest(id)).status, 'published')
      assert.deepEqual(world.posts.map(({ uid }) => uid).sort(), ['1001', '1002'])
    })
  })

  test('among people', async t => {
    const rig = await openRig(t, 'kuaishou')
    await withstandsPeople(t, rig, { draft: aDraft(words), video: makeVideo(rig.folder) })
  })
})
