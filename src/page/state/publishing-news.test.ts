import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import { withNews } from './publishing-news.ts'

const row = (id: string, projectId: string, message = '') => ({ id, projectId, message }) as never
const told = (deliveries: never[], more: object = {}) =>
  ({ works: [], tasks: [], publishing: {}, publishQueue: { drafts: [], deliveries }, ...more }) as never

test('what is new joins what is known, in its place; works come again only when they are others', () => {
  const first = told([row('a', 'p'), row('b', 'q')], { works: ['work'], news: { works: true } })
  const known = withNews(told([]), first, 'p')
  assert.deepEqual([known.works, known.tasks, known.publishing.deliveries], [['work'], ['work'], [row('a', 'p')]])

  const later = withNews(known, told([row('c', 'p'), row('a', 'p', 'sent')], { news: { works: false } }), 'p')
  const ids = ({ deliveries }: PublishingSnapshot['publishing']) => deliveries.map(({ id, message }) => id + message)
  assert.deepEqual(
    [ids(later.publishQueue), ids(later.publishing)],
    [
      ['asent', 'b', 'c'],
      ['asent', 'c'],
    ],
  )
  assert.deepEqual(later.works, ['work'])
  assert.deepEqual(withNews(later, told([]), 'p'), told([]), 'a whole answer takes its place')
})
