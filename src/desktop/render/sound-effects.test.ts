import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SoundEffectEntry } from '../../shared/library/catalog.ts'
import type { RenderPlan } from '../../shared/video/render-plan.ts'
import { arrange } from './sound-effects.ts'

const sound = (sourceId: string, peakTime = 0.3) =>
  ({ id: sourceId, sourceId, peakTime, duration: 0.8 }) as SoundEffectEntry
const sounds = ['ui_pop/soft', 'ui_pop/step', 'whoosh_fast/crisp', 'pro_impact/short'].map(id => sound(id))
const at = (start: number) => ({ materialId: 'm', start, end: start + 1, sourceStart: 0, layout: 'cover' as const })
const plan = (change: Partial<RenderPlan>): RenderPlan =>
  ({ title: '', style: 'clean', inserts: [], emphasis: [], cues: [], duration: 30, ...change }) as unknown as RenderPlan
const times = (change: Partial<RenderPlan>, mode = 'light') =>
  arrange(plan(change), mode, 50, () => sounds).map(({ cueTime }) => cueTime)

test('effects mark the moments that matter, with room between them', () => {
  const inserts = [1, 3, 6].map(at)
  assert.deepEqual(times({ inserts }), [1, 6])
  assert.deepEqual(times({ inserts }, 'rich'), [1, 3, 6])
  assert.deepEqual(times({ title: '标题' }), [])
  assert.deepEqual(times({ title: '标题', style: 'title', inserts: [at(4.05)] }), [0.05, 4.05])
  assert.deepEqual(times({ inserts: [at(30.28), at(31)] }), [], 'nothing sounds after the end')
  const cues = Array.from({ length: 60 }, (_, i) => ({ start: i * 2, end: i * 2 + 2, text: '', sentenceIndex: i }))
  assert.equal(times({ cues, duration: 120 }, 'rich').length, 24)
})

test('what scenes say is heard when it lands, and no tick of a caption takes its place', () => {
  const scenes = [0.1, 6, 12].map(start => ({ start, end: start + 4 })) as RenderPlan['scenes']
  const cues = [0.1, 2.5, 5, 7.9].map(start => ({ start, end: start + 2, text: '', sentenceIndex: 0 }))
  const kinds = (mode: string) =>
    arrange(plan({ scenes, cues }), mode, 50, () => sounds).map(({ kind, cueTime }) => [kind, cueTime])
  const marks = [
    ['title', 0.05],
    ['emphasis', 6.3],
    ['emphasis', 12.3],
  ]
  assert.deepEqual(kinds('light'), marks)
  assert.deepEqual(kinds('rich'), [marks[0], ['text', 2.5], marks[1], ['text', 7.9], marks[2]])
})

test('the loudest moment of a sound falls on what it marks', () => {
  const [title, insert] = arrange(
    plan({ title: '标题', style: 'title', inserts: [at(29.9)] }),
    'rich',
    100,
    () => sounds,
  )
  assert.deepEqual([title!.start, title!.cueTime, title!.volume], [0, 0.05, 0.15])
  assert.ok(Math.abs(insert!.start - 29.6) < 1e-9 && Math.abs(insert!.duration - 0.4) < 1e-9)
})

test('settings are checked without a plan', () => {
  for (const [mode, volume] of [
    ['loud', 50],
    ['light', 101],
    ['rich', Number.NaN],
    ['toString', 1],
  ] as const)
    assert.throws(() => arrange(null, mode, volume), { message: '音效设置无效' })
  assert.deepEqual(arrange(null, 'rich', 50), [])
  assert.throws(() => arrange(plan({ inserts: [at(1)] }), 'rich', 50, () => []), { message: '内置音效缺失' })
})
