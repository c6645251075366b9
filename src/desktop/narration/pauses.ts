import type { Task } from '../../shared/tasks/task.ts'
import { command, ffmpeg } from '../base/media.ts'
import type { Engine } from '../tasks/engine.ts'

// Where a narration can be cut: between the segments that were spoken one by one, or where the speaker pauses.

/**
 * When each separately spoken segment ends, in seconds. A segment whose length isn't known leaves no boundary at all, or
 * with `others` only shifts those that follow.
 */
export function speechBoundaries(engine: Engine, speech: Task<'speech'>, { others = false } = {}): number[] {
  const ends: number[] = []
  let at = 0
  for (const { taskId } of speech.segments ?? []) {
    const duration = engine.find('speech', taskId)?.media?.duration ?? 0
    if (duration > 0) ends.push((at += duration))
    else if (!others) return []
  }
  return ends
}

/** The middles of the pauses in a sound, in seconds. */
export async function findPauses(file: string): Promise<number[]> {
  const detect = 'silencedetect=noise=-35dB:duration=0.12,ametadata=mode=print:file=-'
  return pausesFromMetadata(await command(ffmpeg, ['-v', 'error', '-i', file, '-af', detect, '-f', 'null', '-']))
}

export function pausesFromMetadata(text: string): number[] {
  const pauses: number[] = []
  let start: number | undefined
  for (const [, edge, time] of text.matchAll(/silence_(start|end)=(\d+(?:\.\d+)?)/g)) {
    if (edge === 'start') start = Number(time)
    else if (start !== undefined) {
      pauses.push((start + Number(time)) / 2)
      start = undefined
    }
  }
  return pauses
}
