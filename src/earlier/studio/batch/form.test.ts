/*
 * Tests the settings of a batch on a hand-made studio: what they begin with, what is refused, what
 * is still missing and what is charged. The studio is complete as it stands, and a case replaces
 * some of its parts, `changes` those of the studio itself and `data` those of its `data`. A
 * message can thus be traced to what the case took away.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Studio } from '../core.ts'
import type { CreationBatchForm, Material } from '../services.ts'
import {
  creationBatchBillingRules,
  creationBatchCostSummary,
  creationBatchDefaults,
  creationBatchReadiness,
  readCreationBatchForm,
} from './form.ts'

/**
 * Its description alone makes it count as understood, since it has no analysis.
 */
const video: Material = {
  id: 'trim',
  name: '剪根',
  kind: '视频',
  state: '可用',
  url: '',
  description: '剪掉花茎末端',
  size: 5,
  mtime: 7,
  metadata: { video: true, width: 1080, height: 1920, duration: 6 },
}
/**
 * The persona speaks with the second voice, so falling back to it can be told from falling back to
 * the custom one.
 */
const voices = [
  { id: 'own', name: '我的声音', custom: true },
  { id: 'morning', name: '清晨女声' },
]

/** Only what the form reads. */
const studio = (changes: object = {}, data: object = {}) =>
  ({
    projectId: 'spring',
    resolution: '1080p',
    persona: { id: 'owner', name: '店主', voice: 'morning' },
    voices,
    data: {
      account: { pricing: [] },
      assets: [video],
      subtitlePresets: [{ id: 'clean', name: '清爽白字', size: 44 }],
      videoTemplates: [{ id: 'know', name: '知识型', children: [{ id: 'steps', name: '步骤教学' }] }],
      ...data,
    },
    ...changes,
  }) as unknown as Studio

test('a batch is sent when all of it can be made', () => {
  const sent = readCreationBatchForm(studio(), creationBatchDefaults(studio(), {}))
  // The ratio isn't set anywhere; it is suggested from the upright 1080 by 1920 video.
  assert.deepEqual(
    [sent.videoCount, sent.shotCount, sent.ratio, sent.voice, sent.templateId],
    [5, 3, '9:16', 'morning', 'steps'],
  )
  // The size comes from the preset, whose name is left out and whose id is sent as presetId.
  assert.deepEqual(sent.subtitleStyle, { size: 44, presetId: 'clean' })

  // Each value is just outside what is allowed: 1:5 is 0.2 and so below 1:4, and NaN fails every
  // comparison of a range.
  const refusals: [Partial<CreationBatchForm>, string][] = [
    [{ ratio: '1:5' }, '请输入有效画面比例，宽高比需在 1:4 到 4:1 之间'],
    [{ bgmVolume: Number.NaN }, '音量请设置在 0–200%'],
    [{ videoCount: 101 }, '视频条数请填写 1–100 的整数'],
    [{ shotCount: 0 }, '镜头数量请填写 1–12 的整数'],
  ]
  for (const [changes, message] of refusals)
    assert.throws(() => readCreationBatchForm(studio(), { ...creationBatchDefaults(studio(), {}), ...changes }), {
      message,
    })
  // Equal sides are sent as they were typed and not reduced to 1:1.
  assert.equal(readCreationBatchForm(studio(), creationBatchDefaults(studio(), { ratio: '999:999' })).ratio, '999:999')
})

test('what is missing is told in the order in which it can be mended', () => {
  // A description of blanks counts as none.
  const unseen = { ...video, description: ' ' }
  // The first and the fourth case lack two things each, which proves the order: the project is
  // named before the videos, and the videos before the voices.
  const cases: [Studio, string][] = [
    [studio({ projectId: '' }, { assets: [] }), '请先创建工程'],
    [studio({ persona: undefined }), '请先设置人设信息'],
    [studio({}, { assets: [] }), '请先导入视频素材'],
    [studio({ voices: [] }, { assets: [unseen, unseen] }), '还有 2 个视频待完成素材理解'],
    [studio({ voices: [] }), '请先刷新配音音色'],
    [studio({}, { videoTemplates: [{ id: 'know', name: '知识型' }] }), '请先选择视频模板'],
    [studio(), ''],
  ]
  for (const [where, message] of cases) assert.equal(creationBatchReadiness(where), message)
})

test('a voice that has gone gives way to that of the persona, then to the newest of the own ones', () => {
  // The chosen id is in no list, so each studio shows the next fallback: the persona's voice, the
  // custom one, then an empty id.
  const voiceOf = (where: Studio) => creationBatchDefaults(where, { voice: 'gone' }).voice
  assert.equal(voiceOf(studio()), 'morning')
  assert.equal(voiceOf(studio({ persona: { id: 'owner', name: '店主' } })), 'own')
  assert.equal(voiceOf(studio({ voices: [] })), '')
})

test('the user reads what a batch is charged for', () => {
  const form = creationBatchDefaults(studio(), {})
  assert.equal(creationBatchCostSummary(form), '5条×3镜头 · 按实际字数/时长计费')
  assert.equal(creationBatchCostSummary({ ...form, videoCount: 101 }), '待定条数×3镜头 · 按实际字数/时长计费')
  // There is no row for `select`, and 0.5 isn't a whole number of credits, so both steps read as
  // not yet known.
  const pricing = [
    { capability: 'copy', credits: 2, quantity: 1, unit: 'CALL' },
    { capability: 'tts', credits: 2, quantity: 100, unit: 'CHAR' },
    { capability: 'asr', credits: 0.5, quantity: 1, unit: 'SECOND' },
  ]
  const rules = (assets: Material[]) => creationBatchBillingRules(studio({}, { account: { pricing }, assets }).data)
  assert.deepEqual(
    rules([video]).map(({ name, price }) => `${name} ${price}`),
    ['文案 2 积分／次', '选片 待同步', '配音 2 积分／100字', '字幕识别 待同步'],
  )
  const seen = { ...video, description: '', analysis: { size: 5, mtime: 7 } }
  // With the same size and mtime the analysis still holds and four steps are listed; a later mtime
  // makes it stale and adds the fifth.
  assert.deepEqual(
    [seen, { ...seen, mtime: 8 }].map(one => rules([one]).length),
    [4, 5],
  )
})
