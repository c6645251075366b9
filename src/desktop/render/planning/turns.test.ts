import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withPauses } from '../../../shared/video/pauses.ts'
import { fromCues } from '../../../shared/video/subtitle-track.ts'
import { phrasesOf, shortText, shortTitle } from './turns.ts'

const marked = (text: string) => text.replaceAll('\u200b', '|')

test('a text of a reply keeps its turns and is cut by what can be seen', () => {
  assert.equal(marked(shortText(' 四步 | 做完\n一条视频|')), '四步|做完 一条视频')
  assert.equal(shortText('第二|轮胎几岁了'), '第二\u2002轮胎几岁了', 'not the second tyre')
  assert.equal(shortText(['一']), '')
})

test('a title is cut after a turn or where a line may end, never within an amount', () => {
  const phone = 'iPhone 17 Pro 降价，|现在5999元'
  assert.equal(marked(shortTitle(phone)), phone, 'its letters are narrow')
  assert.equal(marked(shortTitle(`我妈卖了二十年包子，|${phone}`)), '我妈卖了二十年包子，')
  assert.equal(marked(shortTitle('为什么|我妈卖了二十年包子却从来不涨¥5元的价')), '为什么|我妈卖了二十年包子却从来不涨')
  assert.equal(shortTitle('这台洗衣机用了十五年没坏过当年花了我5999元'), '这台洗衣机用了十五年没坏过当年花了我')
  assert.equal(shortTitle('这套老房子的首付我们家好几年前只付了12万元'), '这套老房子的首付我们家好几年前只付了')
})

test('subtitles take the turns of the same words, and no others', () => {
  const segments = ['打开 Visual Studio 看看', '价格是 3点5 元', '没有的话', '最后一句'].map(text => ({ text }))
  const given = ['|打开，|VisualStudio|看看|', '价格|是3点5元', '没有这句|话', 7]
  assert.deepEqual(phrasesOf(given, segments).map(marked), [
    '打开 |Visual Studio |看看',
    '价格|是 3点5 元',
    '没有的话',
    '最后一句',
  ])
  assert.deepEqual(phrasesOf('打开', segments)[0], segments[0]!.text)
})

test('a sign beside a turn is shown once, on the line of its figure', () => {
  for (const phrase of ['每月省30%|的电费', '老套餐|¥139|一个月', '买C++|的书', '浓度3%|到5%|就够']) {
    const script = phrase.replaceAll('|', '')
    const cues = [{ text: `${script}。`, start: 0, end: 3, sentenceIndex: 0 }]
    const [cue] = fromCues(cues, script)
    const [text] = phrasesOf([phrase], [cue!])
    assert.equal(marked(withPauses([{ ...cue!, text: text! }], cues)[0]!.text), phrase)
  }
})
