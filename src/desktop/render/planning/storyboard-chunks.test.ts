import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fromCues } from '../../../shared/video/subtitle-track.ts'
import type { StoryboardRequest } from './storyboard.ts'
import { cut, emptyPlan, merge, spanData } from './storyboard-chunks.ts'

const starts = (...times: number[]) => times.map(start => ({ start, text: '一句' }))

test('a narration is cut where its segments begin, and silent spans are left out', () => {
  const cutAt = (segments: ReturnType<typeof starts>, duration: number, count: number, script = '一句。一句。') =>
    cut(segments, { script, duration }, count)
  assert.deepEqual(cutAt(starts(0, 20, 31, 50), 61, 2), [
    { first: 0, end: 2 },
    { first: 2, end: 4 },
  ])
  assert.deepEqual(cutAt(starts(0, 60), 90, 3), [
    { first: 0, end: 1 },
    { first: 1, end: 2 },
  ])
  const long = cutAt(starts(0, 20, 31, 36, 50), 61, 2, '一句，一句，一句。一句。一句。')
  assert.deepEqual(long[0], { first: 0, end: 3 }, 'a sentence stays whole')
})

test('a span has its part of the script, with the figures as they are written', () => {
  const script = '成本6842.5元。“¥139”一个月！电价涨5%-10%，零下-5℃也开；C++写的。粉丝10万+。+5元换购。'
  const segments = fromCues([{ start: 0, end: 30, text: script }], script)
  const parts = segments.map((_, first) =>
    spanData({ script } as StoryboardRequest, segments, { first, end: first + 1 }),
  )
  assert.deepEqual(
    parts.map(part => part.script),
    ['成本6842.5元。', '“¥139”一个月！', '电价涨5%-10%，零下-5℃也开；', 'C++写的。', '粉丝10万+。', '+5元换购。'],
  )
})

test('replies are merged under the numbers of the whole narration', () => {
  const plan = emptyPlan()
  merge(plan, { title: '', visualTheme: 'first', scenes: [] }, { first: 0, end: 12 })
  const scene = { segmentStart: 0, segmentEnd: 2, triggerSegment: 1, itemSegments: [1, '二', 2], goal: '说明' }
  const beyond = { segmentStart: 1, segmentEnd: 5 }
  const phrases = ['第一|段']
  merge(plan, { title: '标题', visualTheme: 'second', scenes: [scene, beyond, null], phrases }, { first: 12, end: 17 })
  const { phrases: all, ...merged } = plan
  assert.deepEqual([all.indexOf('第一|段'), all.length], [12, 17])
  assert.deepEqual(merged, {
    title: '标题',
    emphasis: [],
    inserts: [],
    visualTheme: 'first',
    scenes: [{ ...scene, segmentStart: 12, segmentEnd: 14, triggerSegment: 13, itemSegments: [13, '二', 14] }],
  })
})
