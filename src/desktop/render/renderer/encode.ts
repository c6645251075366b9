import { ffmpeg } from '../../base/media.ts'
import { start } from './programs.ts'
import type { Reel } from './way.ts'

const COLOURS = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv']

/** The picture of every finished video. */
export const PICTURE = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '20', '-pix_fmt', 'yuv420p', ...COLOURS]

/** Writes frames and a finished sound track as a video. */
export async function encode(
  { frames, format }: Reel,
  { fps, sound, output }: { fps: number; sound: string; output: string },
  signal: AbortSignal,
): Promise<void> {
  const pictures = ['-thread_queue_size', '8', ...format, '-framerate', String(fps), '-i', '-']
  const target = [
    '-map',
    '0:v',
    '-map',
    '1:a',
    ...PICTURE,
    '-c:a',
    'copy',
    '-movflags',
    '+faststart',
    '-f',
    'mp4',
    output,
  ]
  const program = start(ffmpeg, ['-v', 'error', '-y', ...pictures, '-i', sound, ...target], signal)
  let written: Promise<unknown> = Promise.resolve()
  for await (const frame of frames) {
    await written // while this one is written, the next is made
    written = Promise.race([program.ended, new Promise(resolve => program.input.write(frame, resolve))])
    written.catch(() => {})
  }
  await written
  program.input.end()
  await program.ended
}
