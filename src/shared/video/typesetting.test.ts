import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCanvas, GlobalFonts } from '@napi-rs/canvas'
import { shipped } from '../../desktop/base/resources.ts'
import { PAUSE, TURN } from './line-breaks.ts'
import { clausesInTitle, LINE_HEIGHT, poster, saysTheSame, widthOf } from './typesetting.ts'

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
      const letters = (all: string) => all.replace(/[\s，、；：。,;:]/g, '')
      assert.equal(letters(lines.map(line => line.text).join('')), letters(text))
    }
})

test('a figure is never wider than its place', () => {
  GlobalFonts.registerFromPath(shipped('fonts', 'poster.ttf'), 'Poster')
  const pen = createCanvas(1, 1).getContext('2d')
  pen.font = '1000px Poster'
  for (const text of ['38.5度', '1,280元', '8:30', '3.5%', 'A4!'])
    assert.ok(pen.measureText(text).width <= 1000 * widthOf(text) + 1, text)
})

test('the last line is the loud one, and none is larger', () => {
  for (const text of texts) {
    const lines = poster(text, 950, 460, 324)
    assert.equal(
      lines.findIndex(({ loud }) => loud),
      lines.length - 1,
    )
    assert.ok(
      lines.every(({ size }) => size <= lines.at(-1)!.size + 0.01),
      text,
    )
  }
})

test('a subtitle is known from a large text that says the same', () => {
  const same = [
    ['水温降到 92℃', '水温降到九十二度'],
    ['关注我，明天讲怎么选豆子', '明天讲怎么选豆子'],
    ['9:00-10:30', '9:00至10:30'],
    ['110～130元', '110至130元'],
    ['3点～5点', '三点到五点'],
    ['¥1,299起', '¥1299起'],
    ['吃两片退烧药', '吃2片退烧药'],
  ] as const
  const other = [
    ['水太烫', '刚烧开的水会把苦味一起冲出来'],
    ['9:00-10:30', '14:00至18:30'],
    ['二手咖啡机', '二手咖啡机¥2680'],
    ['满100减20', '满200减50'],
    ['七岁睡十小时', '十岁睡九小时'],
  ] as const
  for (const [text, subtitle] of same) assert.ok(saysTheSame(text, subtitle), subtitle)
  for (const [text, subtitle] of other) assert.ok(!saysTheSame(text, subtitle), subtitle)
})

test('on one line a gap tells two phrases apart, and parts no phrase', () => {
  const marked = (text: string) => text.replace('|', TURN)
  const lineOf = (text: string) => poster(marked(text), 9000, 100, 90).map(line => line.text.replace('\u2005', ' '))
  for (const text of ['度数不同|选法不同', '水开下锅|大火蒸', '挑西瓜|看三处'])
    assert.deepEqual(lineOf(text), [text.replace('|', ' ')])
  for (const text of ['坚持|两个礼拜', '十一点半|就能睡着', '躺过|二十分钟', '油别倒进|水池', '黑膜才是|腥味老窝'])
    assert.deepEqual(lineOf(text), [text.replace('|', '')])
})

test('two clauses of a title are parted also where both share a line', () => {
  const titles = [
    '百合三天就蔫_这样养_开两个礼拜',
    '跑单11小时_流水420_到手多少',
    '剪头三十八年_二十涨到|二十五',
    '家里跳闸|先别急着|往上推',
    '一个人在成都|一个月花|4600块',
    '新手健身_一周三次|就够了',
    '没人用水_水表还在转_马桶在漏',
    '马桶漏水，|八块钱|自己修好',
    '立省50%_¥99带走',
  ]
  for (const title of titles)
    assert.equal(clausesInTitle(title.replace(/[_|]/g, TURN)), title.replaceAll('_', PAUSE).replaceAll('|', TURN))
})

test('what comes after a pause is not denied before it, and as large as it can be', () => {
  const lines = poster(`真不是倒车入库${PAUSE}是起步`, 820, 420, 300).map(({ text }) => text)
  assert.deepEqual(lines, ['真不是倒车入库', '是起步'])
})

test('a short text has three lines where two would leave a narrow place empty', () => {
  const title = ['做报表', '三小时变十分钟'].join(TURN)
  assert.equal(poster(title, 780, 600, 324).length, 3)
  assert.equal(poster(title, 950, 400, 324).length, 2)
})
