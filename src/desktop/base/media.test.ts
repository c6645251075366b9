import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { command, ffmpeg, playedStreams, probe } from './media.ts'

test('a video is measured as a player shows it', () => {
  const picture = { codec_type: 'video', width: 1920, height: 1080 }
  const cases = [
    { ...picture, side_data_list: [{}, { rotation: -90 }], tags: { rotate: '0' } },
    { ...picture, tags: { rotate: '270' } },
    { ...picture, side_data_list: [{ rotation: 180 }] },
  ].map(stream => {
    const { width, height } = playedStreams([{ codec_type: 'audio' }, stream])
    return `${width}x${height}`
  })
  assert.deepEqual(cases, ['1080x1920', '1080x1920', '1920x1080'])
})

test('sound with a cover picture is no video', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'media-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'song.mp4')
  const sources = ['-f', 'lavfi', '-i', 'sine=d=2', '-f', 'lavfi', '-i', 'color=red:s=64x64:d=0.04']
  const cover = ['-map', '0', '-map', '1', '-c:v', 'mjpeg', '-frames:v', '1', '-disposition:v', 'attached_pic']
  await command(ffmpeg, ['-v', 'error', ...sources, ...cover, file])
  const { video, audio, width } = await probe(file)
  assert.deepEqual([video, audio, width], [false, true, 0])
})
