import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDraft } from '../../../../test/platforms/delivery.ts'
import type { DraftContent, PublishSettings } from '../../../shared/publishing/draft.ts'
import { douyinText } from '../../../shared/publishing/post-text.ts'
import { apiDraftIssues } from './draft.ts'
import { type SettingState, settingsIssues } from './settings.ts'

const inHours = (hours: number) => new Date(Date.now() + hours * 3600_000).toISOString()

test('the text holds each topic of the draft once, behind the description, and no other', () => {
  const draft = aDraft({ description: '先看豆子 #旧话题\n\n再看水温', tags: ['咖啡', '手冲', '咖啡'] })
  assert.equal(douyinText(draft), '先看豆子 再看水温 #咖啡 #手冲')
  assert.equal(douyinText(aDraft({ description: ' #旧话题 ', tags: ['咖啡'] })), '#咖啡')
})

test("what the page's own services can't say is refused before anything is opened", () => {
  const cases: [Partial<DraftContent>, Partial<PublishSettings>, RegExp | undefined][] = [
    [{ tags: ['一', '二', '三', '四', '五', '一'] }, { declaration: 'ai', visibility: 'friends' }, undefined],
    [{ tags: ['一', '二', '三', '四', '五', '六'] }, {}, /^抖音最多添加5个话题$/],
    [{ chapters: [{ start: 0, title: '开始' }] }, {}, /^接口发布暂不支持章节$/],
    [{}, { location: '杭州' }, /^接口发布暂不支持location$/],
    [{}, { declaration: 'original' }, /^此声明不对应抖音/],
    [{}, { scheduleAt: inHours(1) }, /需提前 2 小时/],
    [{}, { scheduleAt: inHours(3) }, undefined],
  ]
  for (const [values, settings, issue] of cases) {
    const issues = apiDraftIssues(aDraft(values, settings))
    if (issue) assert.match(issues.join(), issue)
    else assert.deepEqual(issues, [])
  }
})

test('a setting counts as made only when the page shows it, settled and the only one of its kind', () => {
  const scheduleAt = inHours(3)
  const { settings } = aDraft({}, { scheduleAt, declaration: 'ai', location: '杭州' })
  const is = (value: string, more: Partial<SettingState> = {}): SettingState => ({ available: true, value, ...more })
  const shown = {
    visibility: is('public'),
    allowDownload: is('true'),
    publishMode: is('scheduled'),
    scheduleAt: is(new Date(Date.parse(scheduleAt) + 59_000).toISOString()),
    declaration: is('内容由AI生成 '),
    location: is('杭州'),
  }
  assert.deepEqual(settingsIssues(settings, shown), [])
  const cases: [Record<string, SettingState>, RegExp][] = [
    [{ visibility: is('private') }, /^可见范围未能确认/],
    [{ allowDownload: { available: false, value: 'true' } }, /^保存权限未能确认/],
    [{ scheduleAt: is(new Date(Date.parse(scheduleAt) + 60_000).toISOString()) }, /^定时发布的日期时间未能确认/],
    [{ scheduleAt: is('') }, /^定时发布的日期时间未能确认/],
    [{ declaration: is('内容由AI生成', { expanded: true }) }, /^自主声明未能确认/],
    [{ location: is('杭州', { kind: 'input' }) }, /^位置需要在抖音候选列表中确认/],
  ]
  for (const [change, issue] of cases) {
    const issues = settingsIssues(settings, { ...shown, ...change })
    assert.equal(issues.length, 1)
    assert.match(issues[0]!, issue)
  }
})
