import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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

test('an upright photo of a phone is measured as it is shown', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'media-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'photo.jpg')
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=160x90', '-frames:v', '1', file])
  const [plain, turned] = [readFileSync(file), 6]
  const mark = [0x12, 1, 3, 0, 1, 0, 0, 0, turned, 0, 0, 0]
  const exif = Buffer.from(
    ['Exif\0\0II*\0', 8, 0, 0, 0, 1, 0, ...mark, 0, 0, 0, 0].flatMap(part =>
      typeof part === 'string' ? [...Buffer.from(part)] : part,
    ),
  )
  const head = Buffer.from([0xff, 0xe1, 0, exif.length + 2])
  writeFileSync(file, Buffer.concat([plain.subarray(0, 2), head, exif, plain.subarray(2)]))
  const { width, height } = await probe(file)
  assert.deepEqual([width, height], [90, 160])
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

test('a playlist with the name of a film is none', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'media-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [film, list] = [join(folder, 'film.mp4'), join(folder, 'list.mp4')]
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=64x64:d=1', film])
  const stream = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${film}\n#EXT-X-ENDLIST\n`
  for (const text of [stream, 'ffconcat version 1.0\nfile film.mp4\n']) {
    writeFileSync(list, text)
    assert.equal((await probe(list)).video, false, text)
  }
})
