import { readFile } from 'node:fs/promises'
import type { AlignmentInput, AlignmentResult } from '../../../shared/narration/alignment.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { parseJSON } from '../../models/language-model.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once, resumeRemote } from '../../tasks/execution.ts'
import type { TaskKind } from '../../tasks/kinds.ts'
import { reusableTask } from '../../tasks/local-routing.ts'
import { orAnew, poll, runAudio, submitAudio } from '../remote-job.ts'
import { alignLong } from './long-alignment.ts'
import { methodFor, normalize } from './subtitle-alignment.ts'

const LONGEST = 58 // seconds that the service hears at once

/** Finds when each part of the script is spoken in its narration. */
export async function align(engine: Engine, speechId: string, text: string): Promise<AlignmentResult> {
  const speech = engine.find('speech', speechId)
  if (!speech?.outputId) throw new Error('配音记录不可用')
  const { duration } = speech.media!
  const { projectId, creationId } = speech.payload
  if (duration > LONGEST) return alignLong(engine, speech, text, time)
  const input: AlignmentInput = {
    speechId,
    text,
    duration,
    alignmentVersion: 2,
    ...(methodFor(text) === 'recognize' && { method: 'recognize' }),
    projectId,
    ...(creationId && { creationId }),
  }
  const known = () => reusableTask(engine, 'align', input)
  return orAnew(known, fresh => time(engine, input, async () => engine.file(speech.outputId), fresh))
}

/** Has one piece of sound timed by the service. */
async function time(
  engine: Engine,
  input: AlignmentInput,
  sound: () => Promise<string>,
  fresh: boolean,
): Promise<AlignmentResult> {
  const task = await engine.task('align', input, { fresh })
  if (task.status === 'succeeded') return task.alignment!
  return once(engine, task, async () => {
    await runAudio(engine, task, async () => submit(engine, task, await sound()))
    return task.alignment!
  })
}

async function submit(engine: Engine, task: Task<'align'>, sound: string): Promise<void> {
  const { text, method } = task.payload
  const script: Record<string, string> = method ? { hotword: text.slice(0, 1000) } : { text }
  const fields = { request_id: task.id, operation: method ?? 'align', ...script }
  const file = { name: 'file', ext: 'wav', mime: 'audio/wav', bytes: await readFile(sound) }
  await submitAudio(engine, task, { fields, files: [file] })
}

export const alignKind: TaskKind<'align'> = {
  capability: () => 'ASR',
  resume: (engine, task, options) =>
    resumeRemote(engine, task, options, {
      poll: async () => {
        await poll(engine, task)
        return task.alignment
      },
      restart: () => align(engine, task.payload.speechId, task.payload.text),
    }),
  recoverable: ({ alignmentSegments, status }, active) =>
    alignmentSegments ? active || status === 'interrupted' : undefined,
  large: ['alignment'],
  told: [],
  holdsEnough: ({ alignmentSegments }) => (alignmentSegments ? true : undefined),
  answer: ({ alignment }) => alignment,
  complete: (_engine, { status, alignment }) => status === 'succeeded' && !!alignment,
  service: 'audio',
  output: '.json',
  adopt: (_engine, task, content) => ({ alignment: normalize(Object(parseJSON(content)), task.payload) }),
}
