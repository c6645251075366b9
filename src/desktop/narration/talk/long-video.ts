import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { FPS, ranges, type TalkRange } from '../../../shared/narration/talk-cuts.ts'
import type { TalkRequest } from '../../../shared/narration/talk-request.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import { command, ffmpeg } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { acceptPart, hasMedia } from '../outputs.ts'
import { findPauses, speechBoundaries } from '../pauses.ts'
import { series } from '../series.ts'
import { joinTalk } from './talk-join.ts'

/** Makes a talk that is longer than the service takes at once: part by part, then joined under the whole narration. */
export async function longTalk(
  engine: Engine,
  task: Task<'talk'>,
  speech: Task<'speech'>,
  talk: (engine: Engine, request: TalkRequest) => Promise<TaskResult>,
): Promise<TaskResult> {
  if (!task.talkSegments) {
    const known = speechBoundaries(engine, speech, { others: true })
    const boundaries = known.length ? known : await findPauses(engine.file(speech.outputId))
    task.talkSegments = ranges(speech.media!.duration, boundaries)
    task.referenceCycleVersion = 1
    await engine.save()
  }
  const parts = task.talkSegments
  const folder = join(engine.root, 'talk-segments', task.id)
  await mkdir(folder, { recursive: true })
  const videos = await series(engine, task, parts, async (range, segmentIndex, fresh) => {
    await engine.notify(task, 'running', {
      stage: 'talk-segments',
      message: `正在生成口播 ${segmentIndex + 1}/${parts.length}`,
      progress: Math.round((segmentIndex / parts.length) * 90),
      segmentIndex,
      segmentCount: parts.length,
    })
    const sound = await cutSpeech(engine, task, speech, range, join(folder, `${segmentIndex}.wav`))
    const { outputId } = await talk(engine, {
      ...task.payload,
      speechId: sound.id,
      segmentOf: task.id,
      segmentIndex,
      fresh,
      ...(task.referenceCycleVersion && { referenceStartFrame: Math.round(range.start * FPS) }),
    })
    return engine.file(outputId)
  })
  return joinTalk(engine, task, speech, videos, folder)
}

/** A part of the narration as a speech of its own, cut out on this machine. */
async function cutSpeech(
  engine: Engine,
  task: Task<'talk'>,
  speech: Task<'speech'>,
  { start, end, duration }: TalkRange,
  target: string,
): Promise<Task<'speech'>> {
  const { projectId, creationId } = task.payload
  const owner = { projectId, ...(creationId && { creationId }) }
  const source = { localSegmentOf: task.id, sourceSpeechId: speech.id, start, end }
  const sound = await engine.task('speech', { ...owner, text: '', ...source })
  if (hasMedia(engine, sound)) return sound
  const part = `${target}.part.wav`
  const piece = ['-ss', String(start), '-t', String(duration), '-ar', '24000', '-ac', '1', '-c:a', 'pcm_s16le', part]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', engine.file(speech.outputId), ...piece])
  await acceptPart(engine, sound, [part, target], {
    accepts: media => media.audio && Math.abs(media.duration - duration) <= 0.05,
    otherwise: '配音片段时长校验失败',
  })
  return sound
}
