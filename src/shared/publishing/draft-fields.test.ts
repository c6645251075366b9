/*
 * Runs `checkedDraft` over one untidy draft, to see what it stores, and over a table of broken
 * ones, to see which message each is refused with. Every refused draft differs from a good one in
 * a single field, so the message can only come from that field's check.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import { aDraft } from '../../../test/platforms/delivery.ts'
import { checkedDraft } from './draft-fields.ts'

test('a draft takes any words, but only one form', () => {
  const draft = aDraft({ title: ' 春天 ', tags: ['#咖啡', ' 咖啡', '#'], accountIds: ['a', 'a'] })
  const { title, tags, accountIds, settings } = checkedDraft({
    ...draft,
    settings: { scheduleAt: '2026-03-01T08:15:42+08:00', bilibili: { copyright: '' }, allowComment: false },
  })
  assert.deepEqual([title, tags, accountIds], ['春天', ['咖啡'], ['a']])
  // 08:15:42 at +08:00 is 00:15:42 in UTC, and the seconds are cut. `false` has to survive as a
  // choice of its own, not give way to a usual value.
  assert.deepEqual([settings.scheduleAt, settings.allowComment], ['2026-03-01T00:15:00.000Z', false])
  assert.deepEqual(settings.bilibili, { copyright: 'original', partitionId: '', source: '', creationStatementId: '-1' })

  // One character over the limit of 80: refused by default, kept whole with the option.
  const long = { ...draft, title: '春'.repeat(81) }
  assert.equal(checkedDraft(long, { allowInvalidTitleLength: true }).title.length, 81)
  // Two chapters that both start at 0: the second doesn't come after the first.
  const chapters = [0, 0].map(start => ({ start, title: '开始' }))
  const refused: [unknown, string][] = [
    [null, '发布内容无效'],
    [long, '主标题最多 80 字'],
    [{ ...draft, accountIds: undefined }, '发布账号无效'],
    [{ ...draft, fieldOrigins: { 'platform:weibo:title': 'ai' } }, '标题来源无效'],
    [{ ...draft, fieldOrigins: { 'platform:douyin:shortTitle': 'ai' } }, '标题来源无效'],
    [{ ...draft, tags: '咖啡' }, '话题格式无效'],
    [{ ...draft, coverIds: { portrait: 1 } }, '封面格式无效'],
    [{ ...draft, coverTime: -1 }, '封面时间无效'],
    [{ ...draft, chapters }, '章节格式无效'],
    [{ ...draft, generationRequestId: '../x' }, '发布信息生成请求无效'],
    [{ ...draft, settings: { bilibili: { creationStatementId: '012' } } }, '请检查B站稿件类型、分区和转载来源'],
    [{ ...draft, settings: { location: '西'.repeat(101) } }, '位置、合集和热点最多 100 字'],
    [{ ...draft, settings: { defaultPublishTime: '08:00' } }, '发布附加设置无效：defaultPublishTime'],
    [{ ...draft, settings: { scheduleAt: 'soon' } }, '定时发布时间无效'],
  ]
  for (const [input, message] of refused) assert.throws(() => checkedDraft(input), { message }, message)
})
