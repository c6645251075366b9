import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mouthAt } from '../moving/mouth.ts'
import { breaths } from './reading.ts'
import { speak } from './speech.ts'

test('numbers are read as people say them', () => {
  const said = (text: string) =>
    breaths(text)
      .flatMap(({ tokens }) => tokens.flatMap(({ say }) => say))
      .join('')
  const readings = {
    '2024年': '二零二四年',
    '20500': '两万零五百',
    '200000': '二十万',
    '1010': '一千零一十',
    '100000001': '一亿零一',
    '1,200元': '一千两百元',
    '3.14': '三点一四',
    '50%': '百分之五十',
    '13800138000': '一三八零零一三八零零零',
    '10:30': '十点三十',
    '2个': '两个',
    '１２': '十二',
  }
  for (const [written, spoken] of Object.entries(readings)) assert.equal(said(written), spoken, written)
})

test('every written character has its time, whatever the text holds', async () => {
  const texts = [
    '2024年AI有10个“好”功能。',
    '<b>你好</b> & <script>',
    '😀👨‍👩‍👧你好👍🏽！',
    '……！！',
    '',
    '\n第一行\n\u0000二',
    '春天来了，'.repeat(200),
  ]
  for (const text of texts) {
    const { characters, seconds } = await speak(text)
    assert.equal(characters.map(c => c.text).join(''), text)
    let at = 0
    for (const { text: c, start, end } of characters) {
      assert.ok(start >= at - 0.001 && end >= start && end <= seconds + 0.001, `${c} ${start}–${end} after ${at}`)
      if (/[\p{Script=Han}A-Za-z0-9]/u.test(c)) assert.ok(end > start, `${c} is heard`)
      at = start
    }
  }
})

test('feelings and the asked speaking time are heard', async () => {
  const text = '今天的阳光真好，我们一起出去走走吧。'
  const length = async (delivery: Parameters<typeof speak>[1]) => (await speak(text, delivery)).seconds
  const usual = await length({})
  assert.ok((await length({ durationFactor: 1.2 })) > usual * 1.12)
  assert.ok((await length({ durationFactor: 0.8 })) < usual * 0.88)
  assert.ok((await length({ emotion: '伤感、低落' })) > (await length({ emotion: '开心、轻快' })) * 1.15)
})

test('lips meet in a frame of every b, p and m, and open between them', async () => {
  const { characters, visemes } = await speak('爸爸妈妈拍皮球')
  for (const { text, start, end } of characters.slice(0, 5)) {
    const frames = Array.from({ length: Math.ceil((end - start) * 25) + 2 }, (_, i) => Math.round(start * 25 - 1 + i))
    const opened = frames.map(frame => mouthAt(visemes, (frame + 0.5) / 25).open)
    assert.ok(Math.min(...opened) < 1, `${text} begins with closed lips`)
    assert.ok(Math.max(...opened) > 6, `${text} goes on with open ones`)
  }
})
