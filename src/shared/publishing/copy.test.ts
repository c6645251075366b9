/*
 * Holds `sharedCopyFields` to one good copy and to a table of changes to it, each paired with the
 * whole record of errors it must give.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import { type SharedCopy, sharedCopyFields } from './copy.ts'

const good: SharedCopy = {
  title: '手冲咖啡 3 个误区',
  shortTitle: '手冲误区',
  description: '水温、研磨和时间。\n一次说清！',
  tags: ['咖啡', 'coffee101'],
}

test('copy for all platforms is short and plain, and each field says what is wrong with it', () => {
  assert.deepEqual(sharedCopyFields(good), {})
  const topics = '请填写 1–4 个不重复的话题，每个最多 20 字，仅支持中文、英文和数字'
  const plain = '描述仅支持纯文本，请移除表情、装饰符号或格式标记'
  const cases: [SharedCopy, SharedCopy][] = [
    [{ title: '春'.repeat(21) }, { title: '主标题最多 20 字' }],
    [{ title: '春，天' }, { title: '主标题仅支持中文、英文、数字和空格' }],
    [{ shortTitle: ' ' }, { shortTitle: '请填写备用短标题' }],
    [{ description: undefined }, { description: '请填写有效描述' }],
    ...['**重点**', '好👍', '好\u200b', '![图](x)', '<b>'].map((description): [SharedCopy, SharedCopy] => [
      { description },
      { description: plain as string },
    ]),
    [{ description: '春'.repeat(500) }, { description: '标题、描述和话题合计最多 500 字' }],
    ...[[], ['a', 'a'], ['a', 'b', 'c', 'd', 'e'], ['a b'], ['#a'], ['']].map((tags): [SharedCopy, object] => [
      { tags },
      { tags: topics },
    ]),
  ]
  // Each change is laid over `good`, so an equal record also proves that the untouched fields stay
  // silent. 500 characters of description fail only because title, topics and line breaks count
  // too.
  for (const [change, errors] of cases)
    assert.deepEqual(sharedCopyFields({ ...good, ...change }), errors, JSON.stringify(change))
})
