import assert from 'node:assert/strict'
import { test } from 'node:test'
import { evenLines, LINE_HEIGHT, poster, saysTheSame, widthOf, wordsOf } from './typesetting.ts'

const texts = [
  '断舍离',
  '手冲咖啡的三个误区',
  'iPhone 16 Pro到底值不值得现在就换',
  '一张一米六乘两米三的短绒地毯，一百二十块，丑地板直接消失',
  'Supercalifragilisticexpialidocious',
  '“<b>名字</b>” & O’Brien 👨‍👩‍👧 ☕️',
  '很'.repeat(60),
]

test('any text fits its place, and its lines hold all of it', () => {
  for (const text of texts)
    for (const [width, height] of [
      [950, 460],
      [300, 800],
      [120, 60],
    ] as const) {
      const lines = poster(text, width, height, 324)
      const high = lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
      assert.ok(high <= height + 0.01, text)
      assert.ok(
        lines.every(line => widthOf(line.text) * line.size <= width + 0.01 && line.size <= 324),
        text,
      )
      assert.equal(lines.filter(({ loud }) => loud).length, 1)
      const letters = (all: string) => all.replace(/[\s，、；：。,;:]/g, '')
      assert.equal(letters(lines.map(line => line.text).join('')), letters(text))
    }
})

test('names, figures and what counts a thing stay whole', () => {
  const whole = {
    误区一: ['误区一'],
    一句话讲清睡不着的时候: ['讲清', '睡不着的'],
    今晚早十分钟关灯: ['今晚', '早十分钟'],
    用一句话说说: ['一句话', '说说'],
    工资到手先存再花: ['到手', '先存', '再花'],
    换一张不绑支付的卡: ['一张', '不绑'],
    第4周换新豆子: ['第4周', '换', '新', '豆子'],
    '只要¥199': ['只要', '¥199'],
    '水温降到92℃': ['水温', '降到', '92℃'],
  }
  for (const [text, words] of Object.entries(whole)) {
    const found = wordsOf(text)
    for (const word of words)
      assert.ok(
        found.some(one => one.includes(word)),
        `${text}: ${found.join('|')}`,
      )
  }
})

test('subtitles break into as few lines as hold them', () => {
  assert.deepEqual(evenLines('第一句', 16), ['第一句'])
  assert.deepEqual(evenLines('很多人第一次使用都会觉得很简单', 10), ['很多人第一次使用', '都会觉得很简单'])
})

test('a subtitle is known from a large text that says the same', () => {
  assert.ok(saysTheSame('水温降到 92℃', '水温降到九十二度'))
  assert.ok(saysTheSame('关注我，明天讲怎么选豆子', '明天讲怎么选豆子'))
  assert.ok(!saysTheSame('水太烫', '刚烧开的水会把苦味一起冲出来'))
})
