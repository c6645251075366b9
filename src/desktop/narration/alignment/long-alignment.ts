import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { AlignmentInput, AlignmentResult } from '../../../shared/narration/alignment.ts'
import { ranges, type TalkRange } from '../../../shared/narration/talk-cuts.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { command, ffmpeg } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import { findPauses } from '../pauses.ts'
import { series } from '../series.ts'
import { projectScript } from './script-timing.ts'

const CHUNK = 55 // seconds

type Timing = (
  engine: Engine,
  input: AlignmentInput,
  sound: () => Promise<string>,
  fresh: boolean,
) => Promise<AlignmentResult>

/** Hears a long narration in chunks and lays all that was heard on the script at once. */
export async function alignLong(
  engine: Engine,
  speech: Task<'speech'>,
  text: string,
  time: Timing,
): Promise<AlignmentResult> {
  const { duration } = speech.media!
  const { projectId, creationId } = speech.payload
  const common = { speechId: speech.id, text, alignmentVersion: 3, projectId, ...(creationId && { creationId }) }
  const task = await engine.task('align', { ...common, duration, longAlignment: true })
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return task.alignment!
    // A word that is cut in two is heard in neither chunk.
    const pauses = task.alignmentSegments ? [] : await findPauses(engine.file(speech.outputId))
    const alignmentSegments = task.alignmentSegments ?? ranges(duration, pauses, CHUNK)
    await engine.notify(task, 'running', { stage: 'alignment', alignmentSegments })
    const heard = await series(engine, task, alignmentSegments, async (range, segmentIndex, fresh) => {
      const { start, end } = range
      const chunk = { alignmentParent: task.id, segmentIndex, start, end }
      const input = { ...common, ...chunk, method: 'recognize' as const, rawRecognition: true }
      const { units } = await time(engine, input, () => cut(engine, task, speech, range, segmentIndex), fresh)
      return units
        .map(unit => ({
          ...unit,
          start: start * 1000 + unit.start,
          end: Math.min(end * 1000, start * 1000 + unit.end),
        }))
        .filter(unit => unit.end > unit.start)
    })
    const units = projectScript(text, heard.flat())
    const alignment: AlignmentResult = { timestamp_unit: 'ms', text, units, method: 'script-projected-v1' }
    await engine.notify(task, 'succeeded', { alignment })
    return alignment
  })
}

async function cut(
  engine: Engine,
  task: Task,
  speech: Task<'speech'>,
  { start, duration }: TalkRange,
  index: number,
): Promise<string> {
  const folder = join(engine.root, 'align-segments', task.id)
  await mkdir(folder, { recursive: true })
  const file = join(folder, `${index}.wav`)
  const piece = ['-ss', String(start), '-t', String(duration), '-ar', '16000', '-ac', '1', file]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', engine.file(speech.outputId), ...piece])
  return file
}
