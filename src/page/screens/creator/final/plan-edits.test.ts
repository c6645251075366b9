import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RenderPlan } from '../../../../shared/video/render-plan.ts'
import { editsOf } from './plan-edits.ts'

test('a sentence without a material gets a time for one that fits the video', () => {
  const times = [
    [0, 5],
    [5, 5.2],
    [5.2, 5.6],
  ] as const
  const cues = times.map(([start, end], sentenceIndex) => ({ start, end, text: '一句', sentenceIndex }))
  const insert = { cueIndex: 1, materialId: 'vase', start: 5, end: 5.5, sourceStart: 3, layout: 'pip' }
  const plan = { title: '', cues, inserts: [insert], emphasis: [], duration: 5.6 } as unknown as RenderPlan
  const edits = editsOf(plan).cues.map(({ materialId, insertStart, insertEnd }) => [materialId, insertStart, insertEnd])
  assert.deepEqual(edits, [
    ['', 0, 2],
    ['vase', 5, 5.5],
    ['', 5.2, 5.6],
  ])
})
