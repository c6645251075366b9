import assert from 'node:assert/strict'
import { test } from 'node:test'
import { spokenSeconds } from '../../../shared/narration/speech-length.ts'
import type { SpeechInput } from '../../../shared/narration/speech-request.ts'
import { sentences } from './breaks.ts'
import * as budget from './semantic-speech-budget.ts'
import { localSegments, plannedUnits, validatePlan } from './speech-plan.ts'
import { spokenText } from './speech-pronunciation.ts'

const texts = (segments: { text: string }[]) => segments.map(({ text }) => text)
const words = (count: number) =>
  Array.from({ length: count }, (_, n) => ['今天', '我们', '学习', '表达'][n % 4]).join('')

test('speaking time is estimated from words, digits, characters and pauses', () => {
  const cases: [text: string, seconds: number][] = [
    ['AI', 0.34],
    ['internationalization', 20 / 15],
    ["don't stop", 0.68],
    ['3.1415', 0.8],
    ['7', 0.25],
    ['你，好。 ', 0.25 + 0.12 + 0.25 + 0.24],
    ['１', 0.25],
  ]
  for (const [text, seconds] of cases) {
    assert.ok(Math.abs(spokenSeconds(text, {}) - seconds) < 1e-9, text)
    assert.ok(Math.abs(spokenSeconds(text, { durationFactor: 1.2 }) - seconds * 1.2) < 1e-9, text)
  }
  assert.throws(() => spokenSeconds('你', { durationFactor: 2.1 }), /配音语速无效/)
})

test('budget pieces keep every character and stay speakable in one segment', () => {
  const scripts = [
    words(40),
    `${words(40)}，对。`,
    `${words(20)}。${words(11)}，好！\n${words(30)}`,
    'well-known words '.repeat(30),
  ]
  for (const text of scripts) {
    const pieces = budget.apply([{ text, emotion: '平静' }], {})
    assert.equal(budget.joined(pieces), text)
    for (const { text: piece, emotion } of pieces) {
      const seconds = spokenSeconds(piece, {})
      assert.ok(seconds >= budget.MIN && seconds <= budget.MAX, `${seconds}: ${piece}`)
      assert.equal(emotion, '平静')
    }
  }
  // A short end joins a full piece only while both fit one segment.
  assert.equal(budget.apply([{ text: `${words(22)}，好的。` }], {}).length, 1)
})

const payload = (text: string, fields: Partial<SpeechInput> = {}): SpeechInput => ({ text, ...fields })
const reply = (...ends: number[]) => ({ segments: ends.map(end => ({ end, emotion: '平静', strength: 0.5 })) })

test("a model's plan has to cover the script once, in order, with usable emotions", () => {
  const script = payload('一。二！三？', { emotionPolicy: 'semantic' })
  const units = sentences(script.text)
  assert.deepEqual(units, ['一。', '二！', '三？'])
  assert.deepEqual(
    plannedUnits(payload('\n一。\n \n二。')),
    ['\n一。\n \n', '二。'],
    'an empty paragraph is nothing to say',
  )
  assert.deepEqual(validatePlan(reply(1, 2), units, script), [
    { text: '一。二！', emotion: '平静', emotionStrength: 0.5 },
    { text: '三？', emotion: '平静', emotionStrength: 0.5 },
  ])
  const refused: [answer: object, message: string][] = [
    [{}, '配音分段方案无效'],
    [reply(...Array.from({ length: 129 }, (_, n) => n)), '配音分段方案无效'],
    [reply(1, 1), '配音分段顺序无效'],
    [reply(3), '配音分段顺序无效'],
    [reply(0, 1), '配音分段未完整保留文案'],
    [{ segments: [{ end: 2, emotion: ' ', strength: 0.5 }] }, '配音分段情绪无效'],
    [{ segments: [{ end: 2, emotion: '平静' }] }, '配音分段情绪无效'],
  ]
  for (const [answer, message] of refused) assert.throws(() => validatePlan(answer, units, script), { message })

  // Without an emotion to follow the segments have none, but the strength is still part of a complete answer.
  const plain = payload(script.text)
  assert.deepEqual(validatePlan(reply(2), units, plain), [{ text: script.text }])
  assert.throws(() => validatePlan({ segments: [{ end: 2 }] }, units, plain), /配音分段情绪无效/)
  assert.ok(validatePlan({ segments: [{ end: 2 }] }, units, { ...plain, emotionStrength: 0.3 }))
})

test('a long text is divided evenly where a speaker would pause, and never inside a word', () => {
  const cases: [text: string, parts: string[]][] = [
    // Whole sentences first, then clauses, lists and words.
    [`${words(30)}。${words(8)}，好。${words(20)}。`, [`${words(30)}。`, `${words(8)}，好。${words(20)}。`]],
    [`${words(30)}，${words(25)}。`, [`${words(30)}，`, `${words(25)}。`]],
    [`${words(20)}、${words(20)}、${words(20)}。`, [`${words(20)}、`, `${words(20)}、`, `${words(20)}。`]],
    [words(60), [words(30), words(60).slice(60)]],
  ]
  for (const [text, parts] of cases) {
    assert.deepEqual(texts(localSegments(payload(text))), parts)
    assert.deepEqual(texts(validatePlan(reply(0), [text], payload(text))), parts)
  }
  const lengths = localSegments(payload('𠮷'.repeat(170))).map(({ text }) => [...text].length)
  assert.deepEqual(lengths, [57, 56, 57])
  const long = payload(`只要${words(60)}`, { segmentBudget: 'high-talk-v1' })
  assert.ok(plannedUnits(long).every(text => /^(只要|今天|我们|学习|表达)+$/.test(text)))
})

test('only the spoken text gets pronunciation hints', () => {
  assert.equal(spokenText('新的iPhone  duo来了', 1), '新的iPhone  杜欧来了')
  for (const same of ['iPhoneDuo', 'iPhone Duolingo']) assert.equal(spokenText(same, 1), same)
  assert.equal(spokenText('iPhone Duo'), 'iPhone Duo')
})
