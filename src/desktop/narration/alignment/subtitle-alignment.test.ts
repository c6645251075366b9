import assert from 'node:assert/strict'
import { test } from 'node:test'
import { projectScript } from './script-timing.ts'
import { methodFor, normalize } from './subtitle-alignment.ts'

const unit = (text: string, start: number, end: number) => ({ text, start, end })

test('only a purely Chinese script can be aligned; anything else is heard', () => {
  assert.equal(methodFor('你好，世界。“一起”（学习）——吧…\n好'), 'align')
  for (const text of ['你好2', '你好AI', '你好★', '']) assert.equal(methodFor(text), 'recognize')
})

test("the user's own words take the times at which they were heard", () => {
  // biome-ignore format: one row each
  const cases: [script: string, heard: ReturnType<typeof unit>[], expected: [string, number][]][] = [
    ['你好，世界。', [unit('你好', 0, 500), unit('世界', 600, 1000)], [['你好，', 0], ['世界。', 600]]],
    // A slip of the ear, a missed and an extra word.
    ['他在这里，我们走吧。', [unit('她再这里', 0, 900), unit('嗯我们走', 1000, 1900)], [['他在这里，', 0], ['我们走吧。', 1000]]],
    // A boundary inside a word moves to its end.
    ['用DeepMind做研究', [unit('用deep', 0, 500), unit('mind做研究', 500, 1500)], [['用DeepMind', 0], ['做研究', 500]]],
    // A sentence of marks has no words of its own.
    ['你好。世界', [unit('你好', 0, 500), unit('……', 500, 600), unit('世界', 600, 1000)], [['你好。', 0], ['世界', 600]]],
  ]
  for (const [script, heard, expected] of cases) {
    const pieces = projectScript(script, heard)
    assert.deepEqual(
      pieces.map(({ text, start }) => [text, start]),
      expected,
    )
    assert.equal(pieces.map(({ text }) => text).join(''), script)
  }
  assert.throws(() => projectScript('今天学习表达', [unit('完全不同的另一段话', 0, 900)]), /配音与文案差异过大/)
  assert.throws(() => projectScript('。。', [unit('你好', 0, 900)]), /字幕原文或识别长度无效/)
  assert.throws(() => projectScript('字'.repeat(2001), [unit('字', 0, 900)]), /字幕原文或识别长度无效/)
})

test('an answer of the service is taken only when it is whole and in order', () => {
  const aligned = { timestamp_unit: 'ms', text: '你好', units: [unit('你', 0, 200), unit('好', 200, 400)] }
  assert.equal(normalize(aligned, { text: '你好' }), aligned)
  const heard = (...units: object[]) => ({ timestamp_unit: 'ms', results: [{ sentence_info: units }] }) as object
  const recognized = { text: '你好2', method: 'recognize' } as const
  assert.equal(normalize(heard(unit('你好二', 0, 400)), recognized).method, 'script-projected-v1')
  const raw = normalize(heard({ ...unit('你好', 0, 400), speaker: 1 }), { ...recognized, rawRecognition: true })
  assert.deepEqual(raw.units, [unit('你好', 0, 400)])
  const refused: [answer: object, question: Parameters<typeof normalize>[1], message: RegExp][] = [
    [{ ...aligned, timestamp_unit: 's' }, { text: '你好' }, /字幕时间单位无效/],
    [aligned, { text: '你好 ' }, /字幕对齐结果无效/],
    [heard(), recognized, /没有返回带时间的字幕/],
    [heard(unit(' ', 0, 400)), recognized, /识别字幕时间无效/],
    [heard(unit('你', 0, 400), unit('好', 300, 500)), recognized, /识别字幕时间无效/],
  ]
  for (const [answer, question, message] of refused) assert.throws(() => normalize(answer, question), message)
})
