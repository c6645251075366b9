import { readFileSync } from 'node:fs'
import { faceFinder, type Picture } from '../../shared/face/face-finder.ts'
import { type Head, headOf } from '../../shared/face/head.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { ffmpeg } from '../base/media.ts'
import { shipped } from '../base/resources.ts'
import type { Engine } from '../tasks/engine.ts'
import { start } from './renderer/programs.ts'

// Texts keep clear of the presenter's face, wherever a talk has it.

const MOMENTS = [0.1, 0.5, 0.9] // of the talk
const LONGEST = 480 // pixels

let finder: ReturnType<typeof faceFinder> | undefined

/** Looks for the presenter's head once and keeps it with the talk; nothing where none can be made out. */
export async function presenterHead(engine: Engine, talk: Task<'talk'>): Promise<Head | undefined> {
  if (talk.presenterHead === undefined) {
    talk.presenterHead = (await lookFor(engine.file(talk.outputId), talk.media!).catch(() => undefined)) ?? null
    await engine.save()
  }
  return talk.presenterHead ?? undefined
}

async function lookFor(file: string, media: { duration: number; width: number; height: number }) {
  const scale = Math.min(1, LONGEST / Math.max(media.width, media.height))
  const [width, height] = [media.width, media.height].map(side => Math.round(side * scale)) as [number, number]
  finder ??= faceFinder(readFileSync(shipped('face', 'detector.tflite')))
  const faces = []
  for (const moment of MOMENTS) {
    const picture = await pictureAt(file, moment * media.duration, { width, height })
    if (picture) faces.push(await finder(picture))
  }
  return headOf(faces, { width, height })
}

async function pictureAt(file: string, time: number, { width, height }: { width: number; height: number }) {
  const input = ['-v', 'error', '-ss', time.toFixed(2), '-i', file, '-frames:v', '1']
  const output = ['-vf', `scale=${width}:${height}`, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-']
  const program = start(ffmpeg, [...input, ...output], AbortSignal.timeout(30_000))
  const data = Buffer.concat(await program.output.toArray())
  await program.ended
  return data.length === 3 * width * height ? ({ width, height, step: 3, data } satisfies Picture) : undefined
}
