import { rm, writeFile } from 'node:fs/promises'
import { FPS } from '../../shared/talk-cuts.ts'
import type { Task } from '../../shared/task.ts'
import { command, ffmpeg, probe } from '../base/media.ts'
import type { Engine } from '../tasks/engine.ts'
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
  const single = await inputFile(engine, `${task.id}-frames.mp4`)
  const list = await inputFile(engine, `${task.id}-frames.txt`)
  const encode = (...settings: string[]) => ['-an', '-c:v', 'libx264', '-pix_fmt', 'yuv420p', ...settings]
  try {
    // Every frame a key frame: any of them can come next.
    const keyFrames = encode('-preset', 'ultrafast', '-crf', '16', '-g', '1', '-video_track_timescale', '12800')
    const even = `fps=${FPS},scale=trunc(iw/2)*2:trunc(ih/2)*2,setsar=1`
    await command(ffmpeg, ['-y', '-v', 'error', '-i', visual, '-map', '0:v:0', '-vf', even, ...keyFrames, single])
    const length = Math.round((await probe(single)).duration * FPS)
    const runs = cycle(length, referenceStartFrame, frames).map(
      ({ first, count }) => `file '${task.id}-frames.mp4'\ninpoint ${first / FPS}\noutpoint ${(first + count) / FPS}`,
    )
    await writeFile(list, runs.join('\n'))
    const source = ['-f', 'concat', '-i', list, '-vf', `setpts=N/(${FPS}*TB)`, '-r', String(FPS)]
    // The rate keeps the longest part small enough to be uploaded, whatever the picture.
    const small = encode('-preset', 'fast', '-crf', '20', '-maxrate', '28M', '-bufsize', '28M')
    await command(ffmpeg, ['-y', '-v', 'error', ...source, ...small, '-movflags', '+faststart', output])
  } finally {
    await Promise.all([single, list].map(file => rm(file, { force: true })))
  }
}
