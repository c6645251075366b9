import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TURN } from '../../../shared/video/line-breaks.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { withoutEmptyWords, withoutRepeats } from './wording.ts'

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
