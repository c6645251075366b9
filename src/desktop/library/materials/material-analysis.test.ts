import assert from 'node:assert/strict'
import { test } from 'node:test'
import { frameTimes, readAnalysis } from './material-analysis.ts'

test('a clip is seen at the middles of equal parts', () => {
  const rounded = (duration: number) =>
    frameTimes({ kind: '视频', duration }).map(time => Math.round(time * 1000) / 1000)
  assert.deepEqual(rounded(4), [0.667, 2, 3.333])
  assert.equal(rounded(60).length, 8)
  assert.deepEqual(frameTimes({ kind: '图片' }), [0])
})

test('of a reply only what fits the material is kept', () => {
  const reply = {
    description: ' 一杯咖啡 ',
    tags: Array.from({ length: 10 }, (_, i) => i),
    segments: [
      { start: 1, end: 99, description: '倒水' },
      { start: 11, end: 12, description: '已结束' },
      { start: 3, end: 2 },
    ],
  }
  const { tags, analysis } = readAnalysis(reply, { kind: '视频', duration: 10 })
  assert.deepEqual(tags, ['0', '1', '2', '3', '4', '5', '6', '7'])
  assert.deepEqual(analysis.segments, [{ start: 1, end: 10, description: '倒水' }])
  assert.deepEqual(readAnalysis(reply, { kind: '图片' }).analysis.segments, [])
  assert.throws(() => readAnalysis({ description: ' ' }, { kind: '图片' }), { message: '素材理解未返回有效描述' })
})
