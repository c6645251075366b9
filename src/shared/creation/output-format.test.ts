import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  captionLayout,
  frameMode,
  outputDimensions,
  ratioParts,
  resolutionLabel,
  suggestedRatio,
} from './output-format.ts'

test('a ratio is two short whole numbers of a usable shape', () => {
  assert.deepEqual(['16:9', '09:16', '32:18', '4:1', '1:4'].map(ratioParts), [
    [16, 9],
    [9, 16],
    [32, 18],
    [4, 1],
    [1, 4],
  ])
  for (const wrong of ['1:5', '0:1', '1:0', '0:0', '1000:1', '1.5:1', ' 16:9', '16:9 ', '16:9\n', undefined])
    assert.equal(ratioParts(wrong), null, String(wrong))
})

test('the shorter side keeps the resolution and both sides are even', () => {
  const sizes = {
    '1080p 16:9': [1920, 1080],
    '720p 9:16': [720, 1280],
    '1080p 11:7': [1698, 1080],
    '720p 17:16': [766, 720],
    '2160p 9:16': [2160, 3840],
    '1080p 1:4': [1080, 4320],
    '720p 1:1': [720, 720],
    '720p abc': [1280, 720],
  }
  for (const [wanted, size] of Object.entries(sizes)) {
    const [resolution, ratio] = wanted.split(' ')
    assert.deepEqual(outputDimensions({ resolution, ratio }), size, wanted)
  }
  assert.throws(() => outputDimensions({ resolution: '4k' }), { message: '视频分辨率无效' })
  assert.deepEqual(['1440p', '4k', undefined].map(resolutionLabel), ['2K · 1440p', '4k', ''])
})

test('a project is given the shape of most of its videos', () => {
  const ratioOf = (...sizes: [number, number][]) =>
    suggestedRatio(sizes.map(([width, height]) => ({ state: '可用', metadata: { video: true, width, height } })))
  assert.equal(ratioOf(), '16:9')
  assert.equal(ratioOf([9, 16], [16, 9]), '16:9', 'a tie lies down')
  assert.equal(ratioOf([9, 16], [9, 16], [1, 1]), '9:16')
  assert.equal(ratioOf([16, 9], [1150, 1000], [870, 1000]), '1:1')
  const upright = { video: true, width: 9, height: 16 }
  assert.equal(suggestedRatio([{ state: '处理中', metadata: upright }, { state: '可用' }]), '16:9')
})

test('only a lying picture in an upright frame is cut', () => {
  const modes = [frameMode('9:16', 1920, 1080), frameMode('9:16', 1080, 1920), frameMode('9:16', 1080, 1080)]
  assert.deepEqual(modes, ['cover', 'contain', 'contain'])
  for (const ratio of ['16:9', '1:1', 'abc']) assert.equal(frameMode(ratio, 1920, 1080), 'contain')
  assert.equal(frameMode('9:16'), 'contain')
})

test('a caption is broken into lines and kept inside the frame', () => {
  const layout = (text: string, x = 0.5, y = 0.88) => {
    const placed = captionLayout(text, 1080, 1920, 48, x, y)
    return [placed.text.split('\n').map(line => line.length), +placed.x.toFixed(1), +placed.y.toFixed(1)]
  }
  assert.deepEqual(layout('字'.repeat(20)), [[17, 3], 540, 1689.6])
  assert.deepEqual(layout('a'.repeat(40))[0], [28, 12])
  assert.deepEqual(layout('字'.repeat(5), 0.02, 0.99), [[5], 194.4, 1772.4])
  assert.deepEqual(layout('字\n\n字')[0], [1, 0, 1])
})
