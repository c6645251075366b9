/*
 * Checks how shots are cleaned and how a list is brought to a wanted number by joining or
 * dividing. Most cases sit right at a limit, with texts short enough to count the characters by
 * eye.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanShots, normalizeGeneratedShots, shotCount } from './creation.ts'

const texts = (value: unknown, count: unknown) => normalizeGeneratedShots(value, count).map(({ text }) => text)

test('shots are checked one by one and keep only what belongs to them', () => {
  const keywords = [' 花 ', '', '长'.repeat(41), ...Array(12).fill('词')]
  const [shot] = cleanShots(
    [{ text: ' 你好 ', keywords, id: 'i'.repeat(81), assetId: '', subtitleText: ' 嗨 ', x: 1 }],
    '1',
  )
  // Blank keywords go before the limit of twelve is applied, and repeated ones stay. The empty
  // assetId and the unknown x are left out.
  const kept = ['花', '长'.repeat(40), ...Array(10).fill('词')]
  assert.deepEqual(shot, { text: '你好', keywords: kept, id: 'i'.repeat(80), subtitleText: '嗨' })

  const content = '每个镜头需填写 1–500 字文案和画面关键词'
  // The list is checked before the count, so undefined with 0 reports a mismatch, while an empty
  // list with 13 reports the count.
  const cases: [unknown, unknown, string][] = [
    [[{ text: '字'.repeat(501), keywords: [] }], 1, content],
    [[{ text: ' ', keywords: [] }], 1, content],
    [[{ text: '字', keywords: '花' }], 1, content],
    [[null], 1, content],
    [[{ text: '字', keywords: [], subtitleText: '字'.repeat(1001) }], 1, '字幕文字最多 1000 字'],
    [[], 1, '文案数量与镜头数量不一致'],
    [undefined, 0, '文案数量与镜头数量不一致'],
    [[], 13, '镜头数量应为 1–12'],
  ]
  for (const [shots, count, message] of cases) assert.throws(() => cleanShots(shots, count), { message })
  for (const count of [0, 13, 2.5, 'abc']) assert.throws(() => shotCount(count), { message: '镜头数量应为 1–12' })
})

test('too many shots are joined where that makes the shortest one', () => {
  const written = [
    { text: '一二', keywords: ['x'] },
    { text: '一二三四', keywords: ['y'], id: 'a' },
    { text: '一', keywords: ['x', 'z'] },
  ]
  // Joining costs 2 + 1 + 4 = 7 for the first pair and 4 + 1 + 1 = 6 for the second, which wins.
  // The joined shot loses its id.
  const joined = { text: '一二三四\n一', keywords: ['y', 'x', 'z'] }
  assert.deepEqual(normalizeGeneratedShots(written, 2), [{ text: '一二', keywords: ['x'] }, joined])
  // With the line break between them these make 501 characters, one too many.
  const long = Array(2).fill({ text: '字'.repeat(250) })
  assert.throws(() => texts(long, 1), { message: '分镜文案过长，请缩短创作要求' })
})

test('too few shots are divided, at a sentence when one ends near the middle', () => {
  assert.deepEqual(texts([{ text: '一二三。五六七八九' }], 2), ['一二三。', '五六七八九'])
  // The sentences end after 3 and 6 characters; 3 is nearer to the middle, 4.
  assert.deepEqual(texts([{ text: '一二。四五。七八' }], 2), ['一二。', '四五。七八'])
  assert.deepEqual(texts([{ text: '一二三四五' }], 2), ['一二', '三四五'])
  // The sentence ends after 2 of 9 characters, below the quarter of 2.25, so the middle is used.
  assert.deepEqual(texts([{ text: '一。三四五六七八九' }], 2), ['一。三四', '五六七八九'], 'too near to its beginning')
  for (const wrong of [[], Array(101).fill({ text: '字' }), '文案'])
    assert.throws(() => texts(wrong, 2), { message: '模型未返回可用分镜文案' })
  assert.throws(() => texts([{ text: '一' }], 2), { message: '模型返回的文案过短，无法拆分镜头' })
})
