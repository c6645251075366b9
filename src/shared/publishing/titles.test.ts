import assert from 'node:assert/strict'
import test from 'node:test'
import { channelsTitleText, resolveTitle, shortTitleIssues } from './titles.ts'

test('a title that is too long for a platform gives way to the short one, and to nothing else', () => {
  const long = '春'.repeat(20)
  const cases: [Parameters<typeof resolveTitle>, string, string[]][] = [
    [['channels', { title: long, shortTitle: ' 春日记录 ' }], '春日记录', []],
    [['channels', { title: long }], long, ['视频号原标题超过 16 字，请填写备用短标题']],
    [['xiaohongshu', { title: long, shortTitle: '春日' }], long, []],
    [
      ['channels', { title: '春天，来了', shortTitle: '春日' }],
      '春天，来了',
      ['视频号短标题含不支持的符号，请调整后发布'],
    ],
    [['bilibili', { title: '春'.repeat(81), shortTitle: '春日' }], '春'.repeat(81), ['主标题最多 80 字']],
    [['douyin', { title: '春\t天' }], '春\t天', ['标题含不支持的控制字符']],
    [['douyin', { title: ' ' }], ' ', ['请填写有效标题']],
  ]
  for (const [asked, title, issues] of cases) {
    const chosen = resolveTitle(...asked)
    assert.deepEqual([chosen.title, chosen.issues], [title, issues], JSON.stringify(asked))
    assert.equal(chosen.usedShortTitle, title === '春日记录')
  }
  assert.deepEqual(shortTitleIssues(`${'春'.repeat(16)}，`), [
    '备用短标题最多 16 字',
    '备用短标题仅支持中文、英文、数字和空格',
  ])
})

test('视频号 keeps letters, digits and a few signs of a title, and one space where others stood', () => {
  assert.equal(channelsTitleText('春天，来了！'), '春天 来了')
  assert.equal(channelsTitleText('\u200b《春》 100%：“好”\u3000吗？'), '《春》 100%：“好” 吗？')
  assert.equal(channelsTitleText('😀'), '')
  assert.equal(channelsTitleText(null), '')
})
