import assert from 'node:assert/strict'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { ffmpeg } from '../../../../src/desktop/base/media.ts'
import { run } from '../run.ts'
import { repeat } from './repeat.ts'

test('a short video runs back and forth without a skipped or doubled frame', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'repeat-test-'))
  try {
    const [video, sound, out] = ['count.mp4', 'tone.wav', 'out.mp4'].map(name => join(folder, name))
    const counting = 'color=black:s=64x64:r=25:d=2.4,format=gray,geq=lum=16+N*3' // each frame a shade lighter
    await run(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', counting, '-pix_fmt', 'yuv420p', '-crf', '5', video!])
    await run(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'sine=d=9.1', sound!])
    await repeat({ video: video!, sound: sound!, out: out! })
    const view = ['-vf', 'scale=1:1,format=gray', '-f', 'rawvideo', '-']
    const seen = [...(await run(ffmpeg, ['-v', 'error', '-i', out!, ...view]))].map(v => Math.round((v - 16) / 3))
    const there = Array.from({ length: 60 }, (_, i) => i)
    const cycle = [...there, ...there.slice(1, -1).reverse()]
    assert.deepEqual(
      seen,
      Array.from({ length: 228 }, (_, i) => cycle[i % cycle.length]),
    )
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
})
