/*
 * Checks the small rules behind the publishing screens: how often news is read, how the clock
 * turns, what a group's box shows, what a field's help says and how deliveries are summed up. Each
 * test calls plain functions with just enough data, often cast with `as never` because only the
 * named fields are read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import '../../../../test/page/connect.ts'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { noPublishing } from '../../state/shell-state.ts'
import { groupState, isLoggedIn } from './account-boxes.ts'
import { publishRule } from './field-help.ts'
import { formatPublishTime, turned } from './schedule-picker.ts'
import { deliverySummary } from './summary.ts'
import { pauseAfter, syncInterval } from './sync.ts'

test('news is asked for often while something moves, and ever less often while it fails', () => {
  const deliveries = (status: string) => ({
    ...noPublishing(),
    publishQueue: { drafts: [], deliveries: [{ status } as never] },
  })
  assert.equal(syncInterval(noPublishing(), 'tasks'), 30_000)
  // What is published no longer moves, so the slow interval holds; an upload brings it down to two
  // seconds.
  assert.equal(syncInterval(deliveries('published'), 'publishQueue'), 30_000)
  assert.equal(syncInterval(deliveries('uploading'), 'publishQueue'), 2000)
  assert.equal(
    syncInterval({ ...noPublishing(), platformAccounts: [{ loginStatus: 'checking' } as never] }, 'platforms'),
    2000,
  )
  // The pause doubles from five seconds. The fifth would be 80 seconds and is held at 60.
  assert.deepEqual([1, 2, 3, 4, 5].map(pauseAfter), [5000, 10_000, 20_000, 40_000, 60_000])
})

test('a clock turns round its ends and starts from letters at 0', () => {
  // 59 and one more is 60, which is 0 again; 00 less one is 23. Letters count as 0, so one up
  // gives 01.
  assert.deepEqual(
    [turned('minutes', '59', 1), turned('hours', '00', -1), turned('minutes', 'ab', 1), turned('hours', '9', 1)],
    ['00', '23', '01', '10'],
  )
  // Month 3 is April, as months count from 0. The date is made and shown in local time, so the
  // test holds in any time zone.
  assert.equal(formatPublishTime(new Date(2025, 3, 9, 8, 5).toISOString()), '2025年04月09日 08:05:00')
  assert.equal(formatPublishTime('soon'), '')
})

test('a box for many accounts speaks of those that are logged in', () => {
  const accounts = ['logged_in', 'not_logged_in', 'unknown'].map(
    (loginStatus, id) => ({ id: `${id}`, loginStatus }) as PlatformAccount,
  )
  // Only account 0 is logged in. Picking it alone is already all, and picking the other two counts
  // for nothing. `none` is true only where no account is ready, as in the last case.
  const state = (ids: string[], of = accounts) => groupState(of, { picked: new Set(ids), ready: isLoggedIn })
  assert.deepEqual(state(['0']), { all: true, some: false, none: false })
  assert.deepEqual(state(['1', '2']), { all: false, some: false, none: false })
  assert.equal(state(['1'], accounts.slice(1)).none, true)
})

test('each field says what its platform takes', () => {
  // Each entry holds the arguments of `publishRule` and its full answer. The same title field
  // reads differently with `sharedCopy`, and an unknown field still gets a general sentence.
  const rules: [Parameters<typeof publishRule>, string][] = [
    [['description', 'kuaishou'], '最多 500 字。标题、简介与话题合计不超过 500 字。'],
    [['description', 'bilibili'], '最多 2000 字。'],
    [['tags', 'bilibili'], '至少 1 个，最多 10 个标签，每个不超过 20 字。用空格分隔，无需输入 #。'],
    [['title', 'channels'], '短标题最多 16 个字符，不支持表情、逗号及连续空格。'],
    [
      ['title', 'channels', { sharedCopy: true }],
      '主标题最多 20 字，仅支持中文、英文、数字和空格；超过本平台限制时使用备用短标题。',
    ],
    [['dynamicText', 'bilibili', { maxLength: 500 }], '请填写投稿时同步发布的动态内容。客户端最多 500 字。'],
    [['allowComment', 'xiaohongshu'], '所有人可评论，或仅自己可评论；不是关闭评论入口。'],
    [['pkCover', 'kuaishou'], '是否开启 PK 封面。需在平台确认。'],
    [['of a later version', 'douyin'], '请选择当前账号可用的选项。'],
  ]
  for (const [asked, text] of rules) assert.equal(publishRule(...asked), text)
})

test('one line tells what became of all deliveries', () => {
  const some = (...list: string[]) => deliverySummary(list.map(status => ({ status }) as never))
  assert.equal(some(), '')
  assert.equal(some('published', 'published', 'published', 'review'), '发布 4 项 · 已发 3 · 待处理 1')
  // The canceled one is left out of the total, so two deliveries count as one.
  assert.equal(some('queued', 'canceled'), '发布 1 项 · 已发 0 · 进行中 1')
  assert.equal(some('canceled'), '')
})
