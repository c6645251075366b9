import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deriveOutputFrame } from './output-frame.ts'

test('the canvas takes the nearest shape and never more pixels than the source', () => {
  const cases: [number, number, string, boolean][] = [
    [1080, 1920, '竖版 9:16 1080x1920 9:16', false],
    [720, 1280, '竖版 9:16 720x1280 9:16', false],
    [3840, 2160, '横版 16:9 1920x1080 16:9', false],
    [1440, 1080, '横版 16:9 · 自动补齐背景 1440x810 4:3', true],
    [1080, 1440, '竖版 9:16 · 自动补齐背景 810x1440 3:4', true],
    [1500, 1000, '横版 16:9 · 自动补齐背景 1472x828 3:2', true],
    [607, 1080, '竖版 9:16 594x1056 607:1080', false],
    [3, 2, '横版 16:9 · 自动补齐背景 32x18 3:2', true],
  ]
  for (const [width, height, expected, needsPadding] of cases) {
    const frame = deriveOutputFrame({ metadata: { width, height } })
    assert.equal(`${frame.label} ${frame.width}x${frame.height} ${frame.sourceRatio}`, expected)
    assert.equal(frame.needsPadding, needsPadding)
  }
  assert.equal(deriveOutputFrame({ metadata: { width: 1, height: 1 } }).known, false)
  assert.equal(deriveOutputFrame({}).label, '等待识别视频尺寸')
})
