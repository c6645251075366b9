import assert from 'node:assert/strict'
import test from 'node:test'
import { writingLengths, writingTemplates } from '../../../../src/shared/creation/writing-request.ts'
import { topicOf } from './idea.ts'
import { fields } from './library.ts'
import { writeBatch, writeScript } from './script.ts'

test('every script can be told in every length, and says nothing twice', () => {
  const lengths = [...Object.values(writingLengths), { min: 80, max: 90 }]
  const known = fields.flat()
  for (const direction of [
    ...known.map(({ words }) => words[0]!),
    ...writingTemplates.map(({ example }) => example),
    '吉他',
  ])
    for (const { min, max } of lengths) {
      const scripts = [0, 1, 9].map(variant => writeScript({ direction, min, max, variant }))
      assert.notEqual(scripts[0], scripts[1], direction)
      for (const script of scripts) {
        assert.ok(script.length >= min && script.length <= max, `${direction} ${min}: ${script.length}`)
        const sentences = script.split(/(?<=[。？！])/)
        assert.equal(new Set(sentences).size, sentences.length, script)
      }
    }
})

test('a batch of scripts on one idea says nothing over again', () => {
  for (const [min, max] of [
    [45, 60],
    [200, 230],
  ] as const) {
    const scripts = writeBatch({ direction: '手冲咖啡的三个误区', min, max }, 20)
    assert.equal(new Set(scripts).size, 20)
    assert.ok(scripts.every(script => script.length >= min && script.length <= max))
  }
})

test('what the model knows nothing about is still what it speaks of, with the facts that it was told', () => {
  const cases: [direction: string, topic: string][] = [
    ['帮我写一条关于吉他入门的口播', '吉他入门'],
    ['请介绍我们小区新开的面馆，牛肉面十八元，晚上开到十点，语气亲切', '我们小区新开的面馆'],
    ['像和朋友聊天一样，说说量子力学', '量子力学'],
    ['聊聊"$&"乐队', '"$&"乐队'],
  ]
  for (const [direction, topic] of cases) {
    assert.equal(topicOf(direction), topic)
    assert.ok(writeScript({ direction, min: 100, max: 120 }).includes(topic))
  }
  assert.match(writeScript({ direction: cases[1]![0], min: 100, max: 120 }), /牛肉面十八元。晚上开到十点。/)
})
