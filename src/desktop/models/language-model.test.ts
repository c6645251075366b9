import assert from 'node:assert/strict'
import test from 'node:test'
import { parseModelJSON } from './language-model.ts'

test("a model's JSON is read whatever stands around it, and only as a whole object", () => {
  const answer = (content: unknown, finish_reason = 'stop') => ({ choices: [{ message: { content }, finish_reason }] })
  const thoughts = '<think>\n{"a":2}?\n</think>\n'
  for (const text of [
    '{"a":1}',
    ' ```json\n{"a":1}\n``` ',
    `${thoughts}\`\`\`\n{"a":1}\`\`\``,
    '好的：{"a":1}，请查收',
  ])
    assert.deepEqual(parseModelJSON(answer(text)), { a: 1 })
  for (const text of ['[1]', 'null', '"text"', '{"a":'])
    assert.throws(() => parseModelJSON(answer(text)), { message: 'AI制作方案格式无效，请重试' })
  for (const cut of [answer('{"a":1}', 'length'), answer(null), {}])
    assert.throws(() => parseModelJSON(cut), { message: 'AI制作方案不完整，请重试' })
})
