import assert from 'node:assert/strict'
import test from 'node:test'
import { normalizeWritingRequest, type WritingInput, writingMessages } from './writing-request.ts'

const input = { direction: ' 散步 ', projectId: 'p' }
const control = {
  version: 1,
  attempt: 0,
  parentId: 'a'.repeat(32),
  minChars: 80,
  maxChars: 121,
  previousText: '',
} as const
const batch = { index: 1, count: 3, angle: '', recent: [] }

test('a request takes defaults for what was not chosen, and nothing else', () => {
  const plain = { direction: '散步', projectId: 'p', templateId: 'free', duration: 30, tone: 'natural' }
  assert.deepEqual(normalizeWritingRequest(input), plain)
  const more = { ...input, templateId: null, duration: null, tone: null, creationId: 'c', fresh: true }
  assert.deepEqual(normalizeWritingRequest(more), plain)
})

test('each limit is told by its own message', () => {
  const direction = '请填写1–1000字创作描述并选择工程'
  const group = '批量文案参数无效'
  const length = '口播时长校正参数无效'
  const cases: [object, string][] = [
    [{ direction: ` ${'字'.repeat(999)} ` }, direction], // limits count what was typed
    [{ direction: ' ' }, direction],
    [{ projectId: '' }, direction],
    [{ templateId: 'x' }, '请选择有效的口播模板'],
    [{ duration: '30' }, '请选择15秒至5分钟的目标时长'],
    [{ tone: 'x' }, '请选择有效的表达风格'],
    [{ batch: null }, group],
    [{ durationControl: null }, length],
    ...[
      { index: 0 },
      { index: 4 },
      { count: 101 },
      { angle: '字'.repeat(121) },
      { recent: Array(5).fill('') },
      { recent: ['字'.repeat(161)] },
    ].map((wrong): [object, string] => [{ batch: { ...batch, ...wrong } }, group]),
    ...[
      { version: 2 },
      { attempt: 3 },
      { parentId: 'A'.repeat(32) },
      { parentId: 'a'.repeat(31) },
      { minChars: 14 },
      { maxChars: 2001 },
      { maxChars: 79 },
      { observedSeconds: 0 },
      { observedSeconds: 600.5 },
      { observedSeconds: null },
    ].map((wrong): [object, string] => [{ durationControl: { ...control, ...wrong } }, length]),
  ]
  for (const [wrong, message] of cases)
    assert.throws(
      () => normalizeWritingRequest({ ...input, ...wrong } as WritingInput),
      { message },
      JSON.stringify(wrong),
    )
  const largest = { batch: { ...batch, index: 100, count: 100 }, durationControl: { ...control, observedSeconds: 600 } }
  assert.deepEqual(normalizeWritingRequest({ ...input, ...largest }).durationControl?.observedSeconds, 600)
})

test('the model is told the request as JSON, its length, and what it was before', () => {
  const asked = (extra: Partial<WritingInput> = {}) => {
    const [system, user] = writingMessages(normalizeWritingRequest({ ...input, ...extra }))
    return { system: system!.content, user: JSON.parse(user!.content) }
  }
  const plain = asked({ templateId: 'knowledge' })
  assert.deepEqual(Object.keys(plain.user), ['创作描述', '口播结构', '表达风格', '预计时长', '正文字数'])
  assert.match(plain.system, /“知识讲解”结构：提出问题 → 解释原因 → 给出建议/)
  assert.match(plain.user.正文字数, /^100到120字，/)

  const corrected = asked({ batch, durationControl: { ...control, previousText: '你好 世界\n再见。' } })
  assert.deepEqual(Object.keys(corrected.user).slice(3), ['批量创作', '时长校正', '预计时长', '正文字数'])
  const { 上一版字数, 本轮目标中值 } = corrected.user.时长校正
  assert.deepEqual([上一版字数, 本轮目标中值, '已测配音秒数' in corrected.user.时长校正], [7, 101, false])
  assert.match(corrected.system, /约30秒.*80到121字/)
})
