/*
 * Checks that stored tasks of either shape become the same kind of row, and that the queue sorts,
 * counts and pages those rows as expected.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { creationQueueFailureSummary, creationQueueView, queueRow, retryOf } from './rows.ts'

test('rows of a task store and of the page say the same', () => {
  const time = Date.UTC(2026, 4, 1)
  const created_at = new Date(time).toISOString()
  // With created_at, progress is a share: 0.456 becomes 46, and 1.7 is held at 100. With
  // createdAt, 46 is already percent.
  const cases: [stored: object, createdAt: number, progress: number][] = [
    [{ created_at, progress: 0.456 }, time, 46],
    [{ created_at, progress: 1.7 }, time, 100],
    [{ createdAt: time, progress: 46 }, time, 46],
    [{ created_at: 'someday' }, Number.NaN, 0],
  ]
  for (const [stored, createdAt, progress] of cases) {
    const row = queueRow({ id: 7, ...stored })
    // Strict deepEqual takes NaN as equal to NaN, which the unreadable date relies on.
    assert.deepEqual([row.id, row.createdAt, row.progress], ['7', createdAt, progress])
  }
  assert.equal(queueRow({ id: 'a', output_path: 'D:\\视频\\a.mp4' }).title, 'a.mp4')
  assert.equal(creationQueueFailureSummary(queueRow({ id: 'a', error: '配音\n  暂时繁忙' })), '配音 暂时繁忙')
  const retries = [{ status: 'canceled' }, { status: 'canceled', retryBlocked: true }, { status: 'canceling' }]
  assert.deepEqual(
    retries.map(row => retryOf(queueRow(row))),
    ['重试', undefined, undefined],
  )
})

test('the queue has pages of ten, the newest creation first', () => {
  // Rows 0 and 1 share the newest time, 100, so their ids decide; row 22 follows.
  const rows = Array.from({ length: 23 }, (_, at) =>
    queueRow({ id: String(at).padStart(2, '0'), createdAt: at < 2 ? 100 : at, status: at % 2 ? 'failed' : 'success' }),
  )
  // Page 99 is drawn back to 2, where 3 of the 23 rows leave 7 places empty.
  const last = creationQueueView(rows, 'all', 99)
  assert.deepEqual([last.page, last.pages, last.rows.length, last.empty], [2, 3, 3, 7])
  const first = creationQueueView(rows, 'all', 0)
  assert.deepEqual(
    first.rows.slice(0, 3).map(({ id }) => id),
    ['00', '01', '22'],
  )
  assert.deepEqual(first.counts, { all: 23, active: 0, success: 12, unfinished: 11 })
  assert.equal(creationQueueView([], 'unfinished', 3).page, 0)
})
