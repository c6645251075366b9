import assert from 'node:assert/strict'
import { test } from 'node:test'
import { holdsPost, type ListedPost } from './post-list.ts'

test('one row of the list proves a post, when it can be no other', () => {
  const startedAt = Date.parse('2026-05-01T10:05:40+08:00')
  const sent = { startedAt, title: '手冲咖啡误区', caption: '先看豆子\n#咖啡' }
  const post = (values: Partial<ListedPost> = {}): ListedPost => ({
    text: '先看豆子 #咖啡',
    time: '2026年05月01日 10:05',
    status: '已发表',
    id: '',
    ...values,
  })
  const holds = (posts: ListedPost[], before: ListedPost[] = [], shows: 'caption' | 'title' = 'caption') =>
    holdsPost({ shows, posts }, { ...sent, before: { shows, posts: before } }, [], startedAt + 20_000)

  const old = post({ time: '2026年04月30日 09:00' })
  const cases: [ListedPost[], ListedPost[]?, ('caption' | 'title')?][] = [
    [[post()]],
    [[post({ time: '2026-05-01 10:05:41' }), post({ text: '早晨' })], [post({ text: '早晨' })]],
    [[post({ time: '2026-05-01T02:05:41Z', status: '审核中' })]],
    [[post({ text: '手冲咖啡误区', time: '发布于 2026/5/1 10:06' })], [], 'title'],
  ]
  for (const [posts, before, shows] of cases) assert.ok(holds(posts, before, shows), JSON.stringify(posts))

  const others: [ListedPost[], ListedPost[]?][] = [
    [[]],
    [[post(), post({ id: '2' })]],
    [[post({ text: '先看豆子' })]],
    [[post({ status: '转码中', time: '' })]],
    [[post({ status: '发表失败' })]],
    [[old]],
    [[post({ time: '2026年05月01日 10:16' })]],
    [[post({ time: '刚刚' })]],
    // It was there before, and only says its time in another way now.
    [[post({ time: '2026-05-01 10:05:31' })], [post()]],
    [[post({ id: '7' })], [post({ id: '7', time: '' })]],
  ]
  for (const [posts, before] of others) assert.ok(!holds(posts, before), JSON.stringify(posts))
  const list = { shows: 'caption' as const, posts: [post()] }
  assert.ok(!holdsPost(list, sent, [], startedAt + 20_000))
  // It may as well be that of another delivery.
  const noted = { ...sent, before: { shows: 'caption' as const, posts: [] } }
  const other = { ...sent, startedAt: startedAt - 5000 }
  assert.ok(!holdsPost(list, noted, [other], startedAt + 20_000))
  assert.ok(holdsPost(list, noted, [{ ...other, caption: '早晨' }], startedAt + 20_000))
})
