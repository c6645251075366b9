/*
 * Feeds the parser a hand-written FFmpeg log and the judging rules hand-made numbers, so no video
 * has to be decoded. The second test starts from measurements that raise no complaint and changes
 * them row by row, several rows sitting exactly on a threshold or just beside it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checksOf, parseAnalysis } from './quality.ts'

const log = (volume: string) => `
[blackdetect @ 0x1] black_start:0 black_end:0.48 black_duration:0.48
[blackdetect @ 0x1] black_start:9.5 black_end:10 black_duration:0.5
[Parsed_volumedetect_0 @ 0x2] mean_volume: ${volume} dB
[Parsed_volumedetect_0 @ 0x2] max_volume: ${volume} dB`

test('the detectors are read, silence and missing values included', () => {
  const analysis = parseAnalysis(log('-17.2'), 10)
  assert.equal(analysis.blackSegments.length, 2)
  // 0.48 + 0.5 need not be exactly 0.98 in floating point.
  assert.ok(Math.abs(analysis.blackSeconds - 0.98) < 1e-9)
  assert.deepEqual([analysis.meanDb, analysis.peakDb], [-17.2, -17.2])
  // Silence and a missing value must stay apart: the first fails the volume check, the second only
  // warns.
  assert.equal(parseAnalysis(log('-inf'), 10).peakDb, Number.NEGATIVE_INFINITY)
  assert.equal(parseAnalysis('', 10).peakDb, null)
})

test('each fault of a video is judged as the user should take it', () => {
  const layout = { width: 1, height: 1, captions: [], overflow: [], graphics: [], graphicsOverflow: [] }
  const sound = { blackSegments: [], blackSeconds: 0, meanDb: -18, peakDb: -2, duration: 10 }
  const judge = (id: string, change: object, more: object = {}) => {
    // `more` replaces whole inputs and `change` single measurements. Spreading copies undefined
    // too, so a row can take the layout away.
    const found = { damaged: false, expectedDuration: 10, layout, ...more, analysis: { ...sound, ...change } }
    const check = checksOf(found).find(candidate => candidate.id === id)!
    return `${check.status} ${check.detail}`
  }
  // A difference of exactly 0.25 seconds still passes, 0.26 fails. Overflow indexes 1 and 4 count
  // from zero and are shown as 2 and 5.
  for (const [id, change, more, verdict] of [
    ['duration', { duration: 10.25 }, {}, /^pass/],
    ['duration', { duration: 10.26 }, {}, /^fail 成片 10.26 秒 · 目标 10.00 秒/],
    ['black', { blackSeconds: 8 }, {}, /^fail 检测到 8.00 秒/],
    ['black', { blackSeconds: 0.2 }, {}, /^warning/],
    ['black', { blackSeconds: 0.19 }, {}, /^pass 未检测到/],
    ['volume', { peakDb: -0.05 }, {}, /^warning/],
    ['volume', { peakDb: -60 }, {}, /^fail/],
    ['volume', { peakDb: Number.NEGATIVE_INFINITY }, {}, /^fail 音轨接近全静音/],
    ['captions', {}, { layout: { ...layout, overflow: [1, 4] } }, /^warning 第 2、5 条字幕可能超出画面/],
    ['captions', {}, { layout: undefined }, /^warning 字幕边界未自动完成/],
    ['decode', {}, { damaged: true }, /^warning/],
  ] as const)
    assert.match(judge(id, change, more), verdict)
})
