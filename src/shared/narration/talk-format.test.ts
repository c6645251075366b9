import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deriveTalkFrame, mediaFrame, shapeOf, validateTalkFormat } from './talk-format.ts'
import { normalizeTalkQuality, validateHighTalkFormat } from './talk-quality-plan.ts'

test('each quality takes its own formats', () => {
  assert.deepEqual(validateTalkFormat(), { resolution: undefined, aspectRatio: 'source' })
  assert.deepEqual(validateHighTalkFormat('2k', '1:1'), { resolution: '2k', aspectRatio: '1:1' })
  assert.equal(normalizeTalkQuality(), 'standard')
  const refused: [() => unknown, RegExp][] = [
    [() => validateTalkFormat('768p'), /请选择有效的视频清晰度/],
    [() => validateTalkFormat(undefined, '1:1'), /请选择有效的视频比例/],
    [() => validateHighTalkFormat(), /高质量口播请选择768P或2K/],
    [() => validateHighTalkFormat('1080p'), /高质量口播请选择768P或2K/],
    [() => normalizeTalkQuality('HIGH'), /请选择标准质量或高质量/],
  ]
  for (const [check, message] of refused) assert.throws(check, message)
})

test('a made video keeps its own frame', () => {
  const { ratio, profile } = mediaFrame({ width: 2560, height: 1440 })
  assert.deepEqual([ratio, profile], ['16:9', 'landscape'])
  assert.equal(mediaFrame({ width: 1080, height: 1920 }).profile, 'portrait')
  assert.equal(mediaFrame({ width: 1024, height: 1024 }).ratio, '1:1')
})

test('a shape goes by its usual name, though its sides were rounded', () => {
  const sizes = [
    [768, 1366],
    [1920, 1080],
    [2100, 900],
  ] as const
  assert.deepEqual(
    sizes.map(([width, height]) => shapeOf(width, height)),
    ['9:16', '16:9', '7:3'],
  )
})

test('a presenter is put into the wanted ratio, the short side kept and both sides even', () => {
  const size = (resolution: string, aspectRatio: string, [width, height] = [1080, 1920]) => {
    const frame = deriveTalkFrame({ width: width!, height: height!, resolution, aspectRatio })
    return [frame.width, frame.height, frame.needsPadding]
  }
  assert.deepEqual(size('1080p', '9:16'), [1080, 1920, false])
  assert.deepEqual(size('720p', '16:9'), [1280, 720, true])
  assert.deepEqual(size('2k', '3:4'), [1440, 1920, true])
  assert.deepEqual(size('768p', 'source'), [768, 1366, false])
  assert.deepEqual(size('1080p', 'source', [2100, 900]), [1920, 822, false]) // wider than the resolution
})
