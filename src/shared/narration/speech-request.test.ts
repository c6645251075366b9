import assert from 'node:assert/strict'
import { test } from 'node:test'
import { emotionFields, emotionMatches, speechRateFields, speechRateMatches } from './speech-emotion.ts'
import { type SpeechRequest, speechInput } from './speech-request.ts'

const input = (request: Record<string, unknown>, voiceKnown = true) =>
  speechInput({ text: '大家好。', voiceId: 'v', ...request } as SpeechRequest, voiceKnown)

test('a request is refused with the message of its first fault', () => {
  const refused: [request: Record<string, unknown>, message: string][] = [
    [{ text: '  ' }, '请选择音色并填写 1–2000 字文案'],
    [{ text: ` ${'字'.repeat(2000)}` }, '请选择音色并填写 1–2000 字文案'],
    [{ emotion: 'a=b' }, '配音情绪描述无效'],
    [{ emotionStrength: 1.01 }, '配音情绪强度无效'],
    [{ pronunciationVersion: 2 }, '发音规则版本无效'],
    [{ emotionPolicy: 'each' }, '配音情绪模式无效'],
    [{ emotionPolicy: 'semantic' }, '智能情绪需要语义分段'],
    [{ segmentation: 'semantic-v2' }, '配音分段模式无效'],
    [{ segmentBudget: 'high' }, '配音分段预算无效'],
    [{ segmentBudget: 'high-talk-v1' }, '高质量配音需要语义分段'],
    [{ durationFactor: 1.25 }, '请选择有效的配音语速'],
  ]
  for (const [request, message] of refused) assert.throws(() => input(request), { message })
  assert.throws(() => input({}, false), { message: '请选择音色并填写 1–2000 字文案' })
  assert.ok(input({ segmentBudget: 'high-talk-v1', segmentOf: 'parent', segmentIndex: 0 }))
  assert.ok(input({ emotion: '字'.repeat(200), emotionStrength: 0 }))
})

test('what a default says anyway makes no other narration', () => {
  assert.deepEqual(input({ text: '你好 ', durationFactor: 1, emotion: '' }), input({ text: '你好' }))
  assert.equal(input({ durationFactor: 1.05 }).durationFactor, 1.05)
})

test('a draft asks for its emotion and rate, and recognises a narration that has them', () => {
  assert.deepEqual(emotionFields({}), {})
  assert.deepEqual(emotionFields({ emotionPreset: 'smart' }), { emotionPolicy: 'semantic' })
  assert.equal(emotionFields({ emotionPreset: 'happy', emotionStrength: 0 }).emotionStrength, 0)
  assert.equal(emotionFields({ emotionPreset: 'custom', emotionText: ` ${'字'.repeat(200)} ` }).emotionStrength, 0.55)
  assert.throws(() => emotionFields({ emotionPreset: 'none' }), /请选择有效的配音情绪/)
  assert.throws(() => emotionFields({ emotionPreset: 'custom', emotionText: ' ' }), /情绪描述须为 1–200 字/)
  assert.throws(() => emotionFields({ emotionPreset: 'happy', emotionStrength: 1.5 }), /情绪强度须在 0–100% 之间/)
  assert.ok(emotionMatches({}, {}))
  assert.ok(!emotionMatches({ emotionPolicy: 'semantic', emotionStrength: 0.55 }, { emotionPreset: 'smart' }))
  for (const durationFactor of [0.8, 1.05, 1.2])
    assert.deepEqual(speechRateFields({ durationFactor }), { durationFactor })
  assert.throws(() => speechRateFields({ durationFactor: 1.005 }), /请选择有效的配音语速/)
  assert.ok(speechRateMatches({}, { durationFactor: 1 }))
})
