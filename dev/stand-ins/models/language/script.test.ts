import assert from 'node:assert/strict'
import test from 'node:test'
import { writingLengths, writingTemplates } from '../../../../src/shared/creation/writing-request.ts'
import { writeScript } from './script.ts'

test('a script has the asked length, for every template and duration, and repeats no sentence', () => {
  const directions = [...writingTemplates.map(({ example }) => example), '请写一段关于手冲咖啡入门的口播']
  for (const direction of directions)
    for (const { min, max } of [...Object.values(writingLengths), { min: 80, max: 90 }])
      for (const variant of [0, 1, 9]) {
        const script = writeScript({ direction, min, max, variant })
        assert.ok(script.length >= min && script.length <= max, `${direction} ${min}: ${script.length}`)
        const sentences = script.split(/(?<=[。？！])/)
        assert.equal(new Set(sentences).size, sentences.length, script)
      }
})
