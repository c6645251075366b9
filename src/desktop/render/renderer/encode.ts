import { availableParallelism } from 'node:os'
import { ffmpeg } from '../../base/media.ts'
import { startEncoder } from './encoder-thread.ts'
import { start } from './programs.ts'
import type { Reel } from './way.ts'

const COLOURS = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv']

/** The picture of every finished video. */
export const PICTURE = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '20', '-pix_fmt', 'yuv420p', ...COLOURS]

/** A frame may be written over when the one so many places after it is made. */
export const LATE = 6

/** Writes frames as a video without sound. */
export async function encode(
  { frames, format }: Reel,
  { fps, output, onFrame }: { fps: number; output: string; onFrame(done: number): void },
  signal: AbortSignal,
): Promise<void> {
  const input = ['-thread_queue_size', '8', ...format, '-framerate', String(fps), '-i', '-']
  const threads = String(Math.ceil(2.5 * availableParallelism())) // its own choice leaves a tenth of the machine idle
  const args = ['-v', 'error', '-y', ...input, ...PICTURE, '-threads', threads, '-f', 'mp4', output]
  const encoder = startEncoder(ffmpeg, args, signal)
  const writing: Promise<unknown>[] = []
  let done = 0
  for await (const frame of frames) {
    writing.push(encoder.write(frame))
    if (writing.length === LATE) await writing.shift()
    onFrame(++done)
  }
  await Promise.all(writing)
  await encoder.end()
}

/** Puts finished pictures and a finished sound track into one file that plays before it is loaded whole. */
export function merge(film: string, sound: string, output: string, signal: AbortSignal): Promise<void> {
  const args = ['-v', 'error', '-y', '-i', film, '-i', sound, '-map', '0:v', '-map', '1:a', '-c', 'copy']
  return start(ffmpeg, [...args, '-movflags', '+faststart', '-f', 'mp4', output], signal).ended
}
