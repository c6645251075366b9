import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { HistoryEntry } from '../../../../shared/account/history.ts'
import { changeText, entryName, statusOf, timeOf } from './words.ts'

test('a record is readable whatever the server calls it', () => {
  const at = Date.UTC(2026, 3, 18, 6, 26, 8)
  for (const form of [at, at / 1000, String(at), String(at / 1000), new Date(at).toISOString()])
    assert.equal(timeOf(form), at, String(form))
  for (const form of ['', undefined, '前天']) assert.equal(timeOf(form), undefined)
  assert.deepEqual([30, 0, -5, undefined, Number.NaN].map(changeText), ['+30', '0', '-5', '—', '—'])

  const named = (entry: Partial<HistoryEntry>) => entryName({ id: '', kind: 'TASK_DEBIT', ...entry })
  const call = { id: '', capability: 'VIDEO_UNDERSTAND' as const }
  assert.equal(named({ call }), '调用扣费 · 视频或人物形象理解')
  assert.equal(named({ call: { ...call, context: { purpose: 'character-analysis' } } }), '调用扣费 · 出镜形象理解')
  assert.equal(named({ kind: 'NEW_KIND', call: { id: '' } }), '积分变动 · 云端创作')
  assert.deepEqual(
    [statusOf(), statusOf({ id: '', status: 'NEW' })].map(({ name }) => name),
    ['已记录', '处理中'],
  )
})
