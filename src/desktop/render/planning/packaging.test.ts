import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Material } from '../../../shared/library/library.ts'
import type { CueEdit } from '../../../shared/video/packaging-edit.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import { configMatches, editPlan } from './packaging.ts'

const plan: RenderPlan = {
  version: 1,
  renderer: 'r',
  rendererVersion: '1',
  style: 'highlight',
  title: '标题',
  emphasis: [],
  inserts: [],
  cues: [
    { start: 0, end: 4, text: '第一句', sentenceIndex: 0 },
    { start: 4, end: 10, text: '第二句', sentenceIndex: 1 },
  ],
  duration: 10,
}
const materials = [{ id: 'm1', projectId: 'p', kind: '图片', videoId: 'm1', duration: 5 }] as Material[]
const insert = { materialId: 'm1', sourceStart: 0, insertStart: 1, insertEnd: 3, layout: 'cover' } as const
const edit = (first: Partial<CueEdit>, second: Partial<CueEdit> = {}) => ({
  cues: [
    { text: '第一句', start: 0, end: 4, ...first },
    { text: '第二句', start: 4, end: 10, ...second },
  ],
})

test('a plan edit is checked and leaves its source alone', () => {
  const edited = editPlan(
    plan,
    { title: ' 新标题 ', ...edit({ text: ' 改过的句子 ', keyword: '改过', ...insert }) },
    materials,
  )
  assert.equal(edited.title, '新标题')
  assert.equal(edited.cues[0]!.text, '改过的句子')
  assert.equal(edited.cues[0]!.sentenceIndex, 0)
  assert.deepEqual(edited.emphasis, [{ cueIndex: 0, keyword: '改过', start: 0, end: 4 }])
  assert.deepEqual(
    edited.inserts.map(({ kind, start, end }) => [kind, start, end]),
    [['image', 1, 3]],
  )
  assert.equal(plan.cues[0]!.text, '第一句')
  assert.match(edited.parentHash!, /^[0-9a-f]{64}$/)
  assert.equal(editPlan({ ...plan, style: 'elements' }, edit({ keyword: '第一' }), []).emphasis.length, 0)
})

test('edits that cannot be shown are refused with their place', () => {
  for (const [edits, message] of [
    [{ cues: [] }, '画面安排不完整，请重新打开'],
    [edit({ text: ' ' }), '第 1 条字幕的文字或时间无效'],
    [edit({}, { end: 10.002 }), '第 2 条字幕的文字或时间无效'],
    [edit({ end: 4.1 }), '字幕时间不能重叠'],
    [edit({ keyword: '没有' }), '强调词须来自本条字幕，且不超过12字'],
    [edit({ ...insert, materialId: 'm2' }), '所选镜头不在本次素材范围内'],
    [edit({ ...insert, insertEnd: 1.4 }), '第 1 处素材的源片段或插入时间超出范围'],
    [edit({}, { ...insert, sourceStart: 1, insertEnd: 5.5 }), '第 2 处素材的源片段或插入时间超出范围'],
    [edit(insert, { ...insert, insertStart: 2.5, insertEnd: 4 }), '插入镜头不能重叠'],
  ] as const)
    assert.throws(() => editPlan(plan, edits as never, materials), { message })
  editPlan(plan, edit({}, { end: 10.001 }), [])
})

test('a stored plan serves only the configuration that it was made for', () => {
  const config = { projectId: 'p', mainId: 't', subtitlePreset: 'clean', musicId: '', volume: 15, style: 'clean' }
  const payload = { ...config, creationId: 'p', soundVolume: 50, materials: ['b'], requestedMaterials: ['a', 'b'] }
  assert.ok(configMatches(payload, { ...config, materials: ['a', 'b'], soundMode: 'off' }))
  for (const change of [
    { materials: ['b', 'a'] },
    { volume: 16 },
    { soundMode: 'light' },
    { creationId: 'c' },
    { disabledEffects: [1] },
  ])
    assert.ok(!configMatches(payload, { ...config, materials: ['a', 'b'], ...change }), JSON.stringify(change))
})
