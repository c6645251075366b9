import { ffmpeg } from '../../base/media.ts'
import { start } from './programs.ts'
import type { Reel } from './way.ts'

const COLOURS = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv']

/** The picture of every finished video. */
export const PICTURE = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '20', '-pix_fmt', 'yuv420p', ...COLOURS]

export interface Target {
  fps: number
  sound: string // a finished track
  output: string
  onFrame(done: number): void
}

/** Writes the frames and the sound as a video. */
export async function encode(
  { frames, format }: Reel,
  { fps, sound, output, onFrame }: Target,
  signal: AbortSignal,
): Promise<void> {
  const pictures = ['-thread_queue_size', '8', ...format, '-framerate', String(fps), '-i', '-']
  const streams = ['-map', '0:v', '-map', '1:a', ...PICTURE, '-c:a', 'copy', '-movflags', '+faststart', '-f', 'mp4']
  const program = start(ffmpeg, ['-v', 'error', '-y', ...pictures, '-i', sound, ...streams, output], signal)
  let written: Promise<unknown> = Promise.resolve()
  let done = 0
  for await (const frame of frames) {
    await written // while one is written, the next is made
    written = Promise.race([program.ended, new Promise(resolve => program.input.write(frame, resolve))])
    written.catch(() => {})
    onFrame(++done)
  }
  await written
  program.input.end()
  await program.ended
}
