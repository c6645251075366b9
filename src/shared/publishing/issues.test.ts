import assert from 'node:assert/strict'
import test from 'node:test'
import { platformContentIssues } from './content.ts'
import type { DraftContent, PublishSettings } from './draft.ts'
import { draftIssues, publishIssues } from './issues.ts'
import { resolveAccountPlatformDraft, resolvePlatformDraft } from './platform-draft.ts'
import type { PlatformId } from './platforms.ts'

const settings: PublishSettings = {
  visibility: 'public',
  allowDownload: true,
  scheduleAt: '',
  declaration: '',
  bilibili: { copyright: 'original', partitionId: '', source: '', creationStatementId: '-1' },
  location: '',
  collection: '',
  hotspot: '',
}
const work = (change: Partial<DraftContent> = {}, chosen: Partial<PublishSettings> = {}): DraftContent => ({
  title: '手冲咖啡的三个误区',
  shortTitle: '手冲误区',
  description: '水温、研磨和时间 #咖啡',
  tags: ['咖啡'],
  accountIds: [],
  coverId: '',
  coverIds: { portrait: '', landscape: '' },
  coverTime: 0,
  chapters: [],
  ...change,
  settings: { ...settings, ...chosen },
})

test('words are measured as each platform shows them', () => {
  const words = (title: number, description: number, tags: string[] = ['甲', '乙']) => ({
    title: '题'.repeat(title),
    description: '述'.repeat(description),
    tags,
  })
  const cases: [PlatformId, Parameters<typeof platformContentIssues>[1], string[]][] = [
    ['douyin', words(31, 0), ['抖音标题需为 1–30 字']],
    ['douyin', words(0, 0), ['抖音标题需为 1–30 字']],
    ['kuaishou', words(30, 463), []],
    ['kuaishou', words(30, 464), ['快手正文和话题合计最多 500 字']],
    ['channels', { ...words(15, 1), title: `😀${'题'.repeat(14)}` }, ['视频号短标题含不支持的符号，请调整后发布']],
    ['xiaohongshu', words(20, 994), []],
    ['xiaohongshu', words(20, 995), ['小红书正文和话题合计最多 1000 字']],
    ['bilibili', words(80, 2000), []],
    ['bilibili', words(1, 0, []), ['B站需填写至少 1 个标签']],
    ['bilibili', words(1, 0, ['甲，乙']), ['B站最多 10 个话题，每个最多 20 字']],
    ['douyin', words(1, 0, ['甲，乙']), []],
    ['douyin', words(1, 0, ['甲 乙']), ['抖音最多 5 个话题，每个最多 30 字']],
  ]
  for (const [platform, content, issues] of cases)
    assert.deepEqual(platformContentIssues(platform, content), issues, `${platform} ${JSON.stringify(issues)}`)
})

test('a platform gets its own words, the account its own settings, and both the one time of the work', () => {
  const time = '2026-03-01T10:00:00.000Z'
  const platforms = {
    douyin: { title: '抖音的标题', tags: ['不算'], declaration: 'ai', scheduleAt: time },
    bilibili: { partitionId: '21', charge: false },
  }
  const draft = work({ title: '手冲咖啡的三个误区和一个好习惯请收藏' }, { platforms, charge: true })

  const douyin = resolvePlatformDraft(draft, 'douyin')
  assert.deepEqual([douyin.title, douyin.titleSource, douyin.tags], ['抖音的标题', 'platform', ['咖啡']])
  assert.equal(douyin.description, '水温、研磨和时间')
  assert.deepEqual([douyin.settings.declaration, douyin.settings.scheduleAt], ['ai', time])
  assert.ok(!('platforms' in douyin.settings))

  const bilibili = resolvePlatformDraft(draft, 'bilibili')
  assert.deepEqual(bilibili.settings.bilibili, { ...settings.bilibili, partitionId: '21' })
  assert.ok(!('charge' in bilibili.settings))

  const channels = resolvePlatformDraft(draft, 'channels')
  assert.deepEqual([channels.title, channels.usedShortTitle], ['手冲误区', true])

  const account = { platform: 'douyin', publishDefaults: { visibility: 'private' } } as const
  const own = resolveAccountPlatformDraft(draft, account)
  assert.deepEqual([own.settings.visibility, own.settings.declaration, own.settings.scheduleAt], ['private', '', time])
})

test('everything that would keep a work from being published is said at once', () => {
  const issuesOf = (platform: PlatformId, draft: DraftContent, options?: Parameters<typeof publishIssues>[2]) =>
    publishIssues(platform, resolvePlatformDraft(draft, platform), options)
  assert.deepEqual(issuesOf('douyin', work()), [])
  assert.deepEqual(issuesOf('channels', work({ title: '春'.repeat(25), shortTitle: '' })), [
    '视频号原标题超过 16 字，请填写备用短标题',
    '视频号标题需为 1–16 字',
  ])
  const old = work({ chapters: [{ start: 0, title: '开始' }] }, { location: '西湖', visibility: 'friends' })
  assert.deepEqual(issuesOf('kuaishou', old), ['请先清除不支持的旧设置：章节、位置'])

  const repost = { copyright: 'repost', partitionId: '21', source: '', creationStatementId: '-2' } as const
  const lists = { partitions: [{ id: 17 }], statements: [{ id: -2 }] }
  assert.deepEqual(issuesOf('bilibili', work()), ['请选择 B站投稿分区'])
  assert.deepEqual(
    issuesOf('bilibili', work({}, { bilibili: repost }), { lists: { partitions: [], statements: [] } }),
    ['尚未取得该账号的 B站分区，请先刷新投稿选项'],
  )
  assert.deepEqual(issuesOf('bilibili', work({}, { bilibili: repost, visibility: 'friends' }), { lists }), [
    'B站不支持当前可见范围',
    '请选择 B站投稿分区',
    '请填写 B站转载来源',
  ])

  const times = { douyin: { scheduleAt: '2026-03-01T10:00Z' }, kuaishou: { scheduleAt: '2026-03-01T11:00Z' } }
  assert.deepEqual(draftIssues(work({ copySchemaVersion: 1, tags: [] }, { platforms: times })), [
    '请填写 1–4 个不重复的话题，每个最多 20 字，仅支持中文、英文和数字',
    '请先为该作品确认一个统一发布时间',
  ])
})
