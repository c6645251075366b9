import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ffmpeg, probe } from '../../../../src/desktop/base/media.ts'
import { run } from '../run.ts'
import { FPS, type Size } from './film.ts'

interface Repeat {
  video: string
  sound: string
  out: string
  size?: Size
}

/** Plays a video, whoever it shows, forwards and backwards for as long as a sound lasts. */
export async function repeat({ video, sound, out, size }: Repeat): Promise<void> {
  const frames = Math.ceil((await probe(sound)).duration * FPS - 1e-6)
  const seen = await probe(video)
  const length = Math.round(seen.duration * FPS)
  const same = !size || (size.width === seen.width && size.height === seen.height)
  const scale = size ? `scale=${size.width}:${size.height}` : 'scale=trunc(iw/2)*2:trunc(ih/2)*2'
  const finish = ['-map', '0:v:0', '-map', '1:a:0', '-frames:v', `${frames}`, '-c:a', 'aac', '-b:a', '160k']
  const encode = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-pix_fmt', 'yuv420p']
  const end = ['-movflags', '+faststart', out]
  if (length >= frames) {
    const picture =
      same && seen.fps === `${FPS}/1` ? ['-c:v', 'copy'] : ['-vf', `fps=${FPS},${scale},setsar=1`, ...encode]
    await run(ffmpeg, ['-v', 'error', '-y', '-i', video, '-i', sound, ...finish, ...picture, ...end])
    return
  }
  const folder = await mkdtemp(join(tmpdir(), 'repeat-'))
  try {
    // Every frame is a key frame, so that any can follow any other.
    const single = [
      '-an',
      '-vf',
      `fps=${FPS},${scale},setsar=1`,
      '-c:v',
      'libx264',
      '-preset',
      'ultrafast',
      '-crf',
      '14',
    ]
    const timed = ['-g', '1', '-pix_fmt', 'yuv420p', '-video_track_timescale', '12800', join(folder, 'frames.mp4')]
    await run(ffmpeg, ['-v', 'error', '-i', video, '-map', '0:v:0', ...single, ...timed])
    const count = Math.round((await probe(join(folder, 'frames.mp4'))).duration * FPS)
    const list = join(folder, 'order.txt')
    await writeFile(list, order(count, frames).join('\n'))
    const source = ['-f', 'concat', '-i', list, '-i', sound, '-vf', `setpts=N/(${FPS}*TB)`, '-r', `${FPS}`]
    await run(ffmpeg, ['-v', 'error', '-y', ...source, ...finish, ...encode, ...end])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The frames as FFmpeg's list of pieces: a whole pass forwards, then one by one back to the first. */
function order(count: number, frames: number): string[] {
  const piece = (from: number, to: number) => `file frames.mp4\ninpoint ${from / FPS}\noutpoint ${to / FPS}`
  const pieces: string[] = []
  for (let shown = 0; shown < frames; shown += Math.max(1, 2 * count - 2)) {
    pieces.push(piece(0, count))
    for (let back = count - 2; back > 0; back--) pieces.push(piece(back, back + 1))
  }
  return pieces
}
