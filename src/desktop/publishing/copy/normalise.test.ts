import assert from 'node:assert/strict'
import test from 'node:test'
import { combinedText } from '../../../shared/publishing/copy.ts'
import type { PublicationContext } from '../records/generation-request.ts'
import { generatedPlatformSettings } from './first-form.ts'
import { mergeGeneratedPlatforms } from './merge.ts'
import { normalizePublishCopy } from './normalise.ts'

const context: PublicationContext = {
  persona: null,
  brief: '',
  template: null,
  shots: [],
  assets: [],
  captions: [],
  ratio: '9:16',
  duration: 10,
  contentOnly: true,
  shortTitleSchemaVersion: 1,
  sharedCopySchemaVersion: 1,
}

test('a paid answer is never cut or thrown away: what breaks a rule is marked for the user', () => {
  const title = '春日出行记录分享会现场直击全程精彩回顾合集版'
  const answer = { title, shortTitle: '春日，出行', description: ' 出发 ', tags: ['春天', 2024], coverTime: 12 }
  const copy = normalizePublishCopy(answer, context)
  assert.deepEqual([copy.title, copy.description, copy.tags, copy.coverTime], [title, '出发', ['春天', '2024'], 0])
  assert.deepEqual(copy.copyFieldErrors, {
    title: '主标题最多 20 字',
    shortTitle: '备用短标题仅支持中文、英文、数字和空格',
  })
  assert.equal(normalizePublishCopy('no record', context).titleWarning, '请填写主标题')
})

test('requests from before there was one copy for all still get words that fit', () => {
  const old = { ...context, sharedCopySchemaVersion: undefined }
  const tags = ['#旅行 #春天,周末；出游 踏青 花']
  const copy = normalizePublishCopy({ title: '春'.repeat(20), description: '述'.repeat(2000), tags }, old)
  const { douyin, kuaishou, bilibili } = copy.settings.platforms!
  assert.deepEqual(copy.tags, ['旅行', '春天', '周末', '出游'])
  assert.equal(douyin!.tags!.length, 5)
  assert.equal(combinedText(kuaishou!.title!, kuaishou!.description!, kuaishou!.tags).length, 499)
  assert.equal(bilibili!.description!.length, 2000)

  const nothing = normalizePublishCopy(undefined, old)
  assert.deepEqual([nothing.title, nothing.description], ['视频作品分享', '分享这段视频中的画面与记录。'])
  assert.equal(nothing.shortTitleWarning, '请填写备用短标题')
  const single = { ...old, shortTitleSchemaVersion: undefined }
  const filtered = normalizePublishCopy({ title: '春天，来了！我们一起去踏青吧朋友们' }, single)
  assert.equal(filtered.title, '春天 来了 我们一起去踏青吧朋友')

  const shots = [undefined, 12].map(duration => ({ text: '', keywords: [], assetId: '', duration }))
  assert.equal(normalizePublishCopy({}, { ...old, shots, duration: 5 }).coverTime, 4.95)
})

test("of the model's settings only a partition counts, and only one that exists", () => {
  const answer = {
    title: '标题',
    description: '',
    tags: ['甲'],
    platforms: { douyin: { visibility: 'private' }, bilibili: { partitionId: 21 } },
  }
  const rows = { kuaishou: {}, channels: {}, xiaohongshu: {}, ...answer.platforms }
  const settings = (given: Partial<PublicationContext>) =>
    generatedPlatformSettings({ ...answer, platforms: rows }, { ...context, ...given })
  assert.equal(settings({}).douyin!.visibility, 'public')
  assert.equal(settings({}).bilibili!.partitionId, '')
  assert.equal(settings({ bilibiliPartitions: [{ id: 21 }] }).bilibili!.partitionId, '21')
  const wishes = { platforms: { douyin: { visibility: 'friends' } } }
  assert.equal(settings({ publishPreferences: wishes }).douyin!.visibility, 'friends')
  assert.throws(() => generatedPlatformSettings(answer, context), { message: 'AI 快手发布信息无效' })
})

test('new words take the place of older ones of the model, never of the user', () => {
  const rows = (title: string, visibility?: string) => ({ douyin: { title, ...(visibility && { visibility }) } })
  const cases: [Parameters<typeof mergeGeneratedPlatforms>, object][] = [
    [[rows('新'), rows('旧'), rows('旧')], rows('新')],
    [[rows('新'), rows('我的'), rows('旧')], rows('我的')],
    [[rows('新'), rows('我的')], rows('我的')],
    [[rows('新'), rows('旧', 'private'), rows('旧', 'private'), rows('旧', 'private')], rows('新', 'private')],
    [[rows('新'), rows('正在写'), undefined, rows('旧')], rows('正在写')],
    [[{ douyin: {} }, rows('旧'), undefined, rows('旧')], { douyin: {} }],
  ]
  for (const [given, merged] of cases) assert.deepEqual(mergeGeneratedPlatforms(...given), merged)
})
