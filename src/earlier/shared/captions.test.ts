/*
 * Fixes the behaviour of the caption functions by example, from reading files through validating
 * and cutting to writing ASS. Expected values are written out in full, so a change of rounding,
 * limits or messages shows up here. The ASS tests pick lines by position or prefix, and so depend
 * on the order of the output.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ass, mapSourceCues, parseSubtitles, validateCues, withoutPunctuation } from './captions.ts'

const cue = (start: number, end: number, text = '字') => ({ start, end, text })

test('both kinds of caption files are read', () => {
  // Blocks without an arrow, such as the header, note and style, are passed over, as are the
  // settings after an end time and the name line above a timing.
  const vtt = `\uFEFFWEBVTT - 花店

NOTE 草稿

STYLE
::cue { color: white }

00:01.500 --> 00:03.000 line:80% align:left
<v 小满><i>早上好</i>

last
1:00:01.500 --> 1:00:02.000
第一行
第二行`
  const cues = [cue(1.5, 3, '早上好'), cue(3601.5, 3602, '第一行\n第二行')]
  assert.deepEqual(parseSubtitles(vtt), cues)
  const srt =
    '1\r\n00:00:01,500 --> 00:00:03,000\r\n早上好\r\n\r\n2\r\n01:00:01,500 --> 01:00:02,000\r\n第一行\r\n第二行\r\n'
  assert.deepEqual(parseSubtitles(srt), cues)

  assert.throws(() => parseSubtitles('WEBVTT\n\n你好'), { message: '未找到 SRT / VTT 字幕时间轴' })
  // Hours may be missing, but minutes and seconds need two digits below 60, and the fraction needs
  // three.
  for (const time of ['00:60,000', '60:00,000', '00:01.5', '1:01.500', ''])
    assert.throws(() => parseSubtitles(`${time} --> 01:10:00,000\n字`), { message: '字幕时间格式无效' }, time)
})

test('captions are sorted and end with their video; a wrong one is never skipped', () => {
  const given = [cue(8, 12), cue(1, 2, ' 早 '), cue(10, 11), cue(3, 4, ' ')]
  // The cue from 8 to 12 is cut at 10; the one from 10 to 11 has no length left and goes, as does
  // the blank one.
  assert.deepEqual(validateCues(given, 10), [cue(1, 2, '早'), cue(8, 10)])
  // Each stands behind a good cue, which shows that one bad entry fails the whole list.
  for (const wrong of [cue(2, 2), cue(-1, 2), cue(0, Number.NaN), cue(0, 1, '字'.repeat(1001)), {}, null])
    assert.throws(() => validateCues([cue(0, 1), wrong]), { message: '字幕时间或文字无效' })
  for (const wrong of ['字', Array(10_001).fill(cue(0, 1))])
    assert.throws(() => validateCues(wrong), { message: '字幕数据无效' })
  assert.deepEqual(withoutPunctuation([cue(0, 1, '你好， 世界！\n（再见）'), cue(1, 2, '……')]), [
    cue(0, 1, '你好 世界\n再见'),
  ])
})

test('captions follow their material through a cut', () => {
  const heard = { ...cue(5, 15), assetId: 'a' }
  const clips = [
    { assetId: 'a', start: 0, end: 8, hold: 1 },
    { assetId: 'a', start: 10, end: 20 },
    { assetId: 'b', start: 0, end: 10 },
  ]
  // The first clip shows 5 to 8 and holds until 9. The second starts there with material second
  // 10, so 10 to 15 becomes 9 to 14.
  assert.deepEqual(mapSourceCues([heard], clips), [cue(5, 8), cue(9, 14)])
  // Too short to last on the timeline of the cut, where it begins late.
  const sliver = { ...cue(7.999999999999999, 9), assetId: 'a' }
  // After 100 seconds of another material, the start rounds to 108, which is also the end.
  assert.deepEqual(mapSourceCues([sliver], [{ assetId: 'b', start: 0, end: 100 }, clips[0]!]), [])
})

test('a plain caption file has the font of its system and nothing that a text brought along', () => {
  const text = '{\\b1}你好\r\n世界\rDialogue: 0'
  // The start rounds up to a full hour before it is split into fields, so 59:60 cannot appear.
  const lines = ass([cue(3599.996, 3601, text)], 1920, 1080, undefined, 'win32').split('\n')
  assert.deepEqual(lines.slice(2, 4), ['PlayResX: 1920', 'PlayResY: 1080'])
  assert.equal(
    lines.find(line => line.startsWith('Style:')),
    'Style: Default,Microsoft YaHei,49,&H00FFFFFF,&H00FFFFFF,&H00000000,&H80000000,0,0,0,0,100,100,0,0,1,2,0,2,115,115,65,1',
  )
  // A lone carriage return becomes a line break within the caption, so the text cannot begin a
  // Dialogue line of its own.
  assert.equal(lines.at(-1), 'Dialogue: 0,1:00:00.00,1:00:01.00,Default,,0,0,0,,b1你好\\N世界\\NDialogue: 0')
})

test('a styled caption is placed by its style, over its glow', () => {
  const style = { color: '#12AB34', shadowColor: '#0000FF', shadow: 3, bold: true, outline: 1.5, y: 0.5 }
  const written = (extra = {}) => ass([cue(0, 1.5)], 720, 1280, { ...style, ...extra }, 'linux').split('\n')
  const plain = written()
  // The scale is 720 / 1080, so the outline of 1.5 becomes 1 and the shadow of 3 becomes 2.
  assert.match(
    plain.join('\n'),
    /Noto Sans CJK SC,32,&H0034AB12,&H00FFFFFF,&H00000000,&H80FF0000,-1,.*,1,1,2,5,43,43,77,1\n/,
  )
  assert.equal(plain.at(-1), 'Dialogue: 0,0:00:00.00,0:00:01.50,Default,,0,0,0,,{\\pos(360,640)}字')
  // The halo lies a layer below the text. Its border is (1.5 + 6) × 2/3 = 5 and its blur 6 × 2/3 =
  // 4.
  const [halo, text] = written({ glow: 6, glowColor: '#FF8000' }).slice(-2)
  assert.match(
    halo!,
    /^Dialogue: 0,.*\{\\pos\(360,640\)\\1c&H0080FF&\\3c&H0080FF&\\alpha&H70&\\4a&HFF&\\bord5\\blur4\\shad0\}字$/,
  )
  assert.match(text!, /^Dialogue: 1,.*\{\\pos\(360,640\)\}字$/)
})
