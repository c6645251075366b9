import { writeFile } from 'node:fs/promises'
import { FPS } from '../../../shared/narration/talk-cuts.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { rm } from '../../base/files.ts'
import { command, ffmpeg, ffprobe, listed, probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { inputFile } from './talk-visual.ts'

// A presenter's video is shorter than most narrations. It is played forwards and backwards without a jump, and each
// part of a long talk goes on where the part before it stopped.

interface Run {
  first: number
  count: number
}

/** The frames shown from `start` on, as runs that play forwards; a frame played backwards is a run of its own. */
export function cycle(length: number, start: number, count: number): Run[] {
  const period = Math.max(1, 2 * (length - 1)) // the frames at both ends are shown once
  const runs: Run[] = []
  for (let shown = 0; shown < count; shown++) {
    const at = (start + shown) % period
    const frame = at < length ? at : period - at
    const run = runs.at(-1)
    if (run && frame === run.first + run.count) run.count++
    else runs.push({ first: frame, count: 1 })
  }
  return runs
}

/** Writes the presenter's movement for the length of the task's narration. */
export async function prepareCycle(engine: Engine, task: Task<'talk'>, visual: string, output: string): Promise<void> {
  const { speechId, referenceStartFrame = 0 } = task.payload
  const frames = Math.ceil(engine.find('speech', speechId)!.media!.duration * FPS)
  const single = await inputFile(engine, `${task.id}-frames.mov`)
  const list = await inputFile(engine, `${task.id}-frames.txt`)
  const run = (...settings: string[]) => command(ffmpeg, ['-y', '-v', 'error', ...settings])
  try {
    // As single pictures, any frame can come next, and thousands of jumps cost nothing.
    const pictures = ['-an', '-c:v', 'mjpeg', '-q:v', '2', '-pix_fmt', 'yuvj420p', single]
    const even = `fps=${FPS},scale=trunc(iw/2)*2:trunc(ih/2)*2,setsar=1`
    await run('-i', visual, '-map', '0:v:0', '-vf', even, ...pictures)
    const length = Math.round((await probe(single)).duration * FPS)
    const runs = cycle(length, referenceStartFrame, frames).map(
      ({ first, count }) => `${listed(single)}\ninpoint ${first / FPS}\noutpoint ${(first + count) / FPS}`,
    )
    await writeFile(list, runs.join('\n'))
    const picture = `setpts=N/(${FPS}*TB),setparams=colorspace=${await colorSpace(visual)},format=yuv420p`
    const source = ['-f', 'concat', '-safe', '0', '-i', list, '-vf', picture, '-r', String(FPS)]
    // The rate keeps the longest part small enough to be uploaded, whatever the picture.
    const small = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-maxrate', '28M', '-bufsize', '28M']
    // A part that failed is ordered again: the same bytes would be answered with the job that has failed.
    const own = ['-metadata', `comment=${task.id}`]
    await run(...source, ...small, ...own, '-movflags', '+faststart', output)
  } finally {
    await Promise.all([single, list].map(file => rm(file, { force: true })))
  }
}

/** Single pictures forget how the colours of a video are coded. */
async function colorSpace(video: string): Promise<string> {
  const entry = ['-select_streams', 'v:0', '-show_entries', 'stream=color_space', '-of', 'csv=p=0']
  const told = await command(ffprobe, ['-v', 'error', ...entry, video])
  return /bt709|smpte170m|bt470bg|bt2020nc/.exec(told)?.[0] ?? 'unknown'
}
