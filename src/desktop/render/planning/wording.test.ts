import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TURN } from '../../../shared/video/line-breaks.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { countedAsSaid, withoutEmptyWords, withoutRepeats } from './wording.ts'

const marked = (text: string) => text.replaceAll('|', TURN)

test('the largest line of a title is not spent on empty words', () => {
  const titles = {
    '清蒸鲈鱼|零腥味的|终极秘诀': '清蒸鲈鱼|零腥味',
    '租房避坑|保姆级攻略': '租房避坑',
    '早睡|攻略': '早睡|攻略', // the rest would tell nothing
    '腌黄瓜|三个技巧': '腌黄瓜|三个技巧',
    '百岁老人|的秘诀': '百岁老人|的秘诀', // nor would this one
    裸辞三个月的实话: '裸辞三个月的实话',
  }
  for (const [title, told] of Object.entries(titles)) assert.equal(withoutEmptyWords(marked(title)), marked(told))
})

test('no row of a list says what its heading has said', () => {
  const rows = (heading: string, items: string[], type = 'features') => {
    const scene = { type, heading, items, itemStarts: items.map((_, i) => i) } as StoryboardScene
    const { items: left, itemStarts } = withoutRepeats(scene)
    assert.deepEqual(
      itemStarts.map(i => items[i]),
      left,
      'each keeps its moment',
    )
    return left
  }
  assert.deepEqual(rows('每次45分钟', ['45分钟', '练完喝水']), ['练完喝水'])
  assert.deepEqual(rows('每次45分钟', ['5分钟', '练完喝水']), ['5分钟', '练完喝水'], 'another amount')
  assert.deepEqual(rows(marked('蒸鱼的汤|一定倒掉'), [marked('汤|倒掉'), '别舍不得']), ['别舍不得'])
  assert.deepEqual(rows('手机放客厅', ['手机放客厅']), ['手机放客厅'], 'something is left to be shown')
  assert.deepEqual(rows('先泡米再下锅', ['泡米', '下锅', '焖十分钟'], 'process').length, 3, 'steps are counted')
})

test('steps are counted as the narration counts them', () => {
  const counted = (said: string, start: number, end: number, ...items: string[]) => {
    const cues = said.split('|').map((text, i) => ({ text, start: i, end: i + 0.9, sentenceIndex: i }))
    const { type, countsFrom } = countedAsSaid({ type: 'process', items, start, end } as StoryboardScene, cues)
    return [type, countsFrom]
  }
  const photo = '第一，|擦镜头。|第二步开九宫格。|第三，|用两倍焦段。|第四，|放到腰那么低。|脸不变形。'
  assert.deepEqual(counted(photo, 0.1, 3, '擦镜头', '开九宫格'), ['process', undefined])
  assert.deepEqual(counted(photo, 3.1, 7.9, '两倍焦段', '放低'), ['process', 3])
  assert.deepEqual(counted(photo, 4, 7.9, '两倍焦段', '放低'), ['process', 3], 'it begins with what follows the number')
  assert.deepEqual(
    counted(photo, 5.1, 7.9, '放低', '脸不变形'),
    ['features', undefined],
    'two things that the fourth one says',
  )
  assert.deepEqual(counted(photo, 0, 1.9, '擦镜头', '用软布'), ['features', undefined], 'the first one says both')
  assert.deepEqual(counted(photo, 7, 7.9, '放低', '脸不变形'), ['process', undefined], 'nobody counts')
  assert.deepEqual(counted('三，跟谁汇报？四，|加班多不多？|五，几号发工资？', 1, 2.9, '加班', '发工资'), [
    'process',
    4,
  ])
  assert.deepEqual(counted('4.留地漏。\n|5.别用开放柜。\n|6.选哑光砖。', 1, 2.9, '不用开放柜', '哑光砖'), [
    'process',
    5,
  ])
  assert.deepEqual(counted('先洗手。|第二步吃饭。', 0, 1.9, '洗手', '吃饭'), ['process', undefined])
  assert.deepEqual(counted('加1.5勺盐，|每周一、三、五，翻面', 0, 1.9, '加盐', '翻面'), ['process', undefined])
})
