import assert from 'node:assert/strict'
import { test } from 'node:test'
import { poster } from './typesetting.ts'

test('a line never ends within a word, a count or a name, nor after what leads on', () => {
  const texts = [
    ['再忙也留半小时', '给自己'],
    ['先拿两个', '保鲜盒'],
    ['今晚', '20 分钟收碗'],
    ['合租先说好', '三件事'],
    ['只有第一页', '是黑的'],
    ['你的第一笔', '存款'],
    ['转给', '合同上的人'],
    ['书进大箱', '搬不动'],
    ['休息时', '一起办'],
    ['留 5 厘米', '葱白'],
    ['实际年息', '约 13%'],
    ['工资到手', '先存再花'],
    ['写清', '要决定什么'],
    ['红烧肉', '怎么做不腻'],
    ['只要¥199', '就能带走'],
    ['公里数', '拍一张'],
    ['最后量一量', '距离'],
    ['养老钱转给', '“孙子”'],
    ['最怕你看', '这三个地方'],
  ]
  const linesOf = (text: string) => poster(text, 950, 460, 324).map(line => line.text)
  assert.deepEqual(
    texts.map(text => linesOf(text.join(''))),
    texts,
  )
  assert.deepEqual(linesOf('第二、三、七天'), ['第二、三', '七天'])
  assert.deepEqual(linesOf('大理玩三天，人均300元'), ['大理玩三天', '人均300元'])
})
