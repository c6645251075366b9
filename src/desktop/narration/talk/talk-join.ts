import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { FPS } from '../../../shared/narration/talk-cuts.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import { command, ffmpeg, listed, probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { makeOutputFolder, outputFile } from '../../tasks/execution.ts'
import { acceptPart } from '../outputs.ts'

/**
 * Joins the parts of a talk. Their pictures are cut to their place in the narration; the sound is the whole narration in
 * one piece, so no join can be heard.
 */
export async function joinTalk(
  engine: Engine,
  task: Task<'talk'>,
  speech: Task<'speech'>,
  videos: string[],
  folder: string,
): Promise<TaskResult> {
  await engine.notify(task, 'running', { stage: 'talk-joining', message: '正在拼接完整口播', progress: 95 })
  const fit = task.payload.quality === 'high' ? await canvas(videos[0]!) : ''
  const pieces = videos.map((_, index) => join(folder, `${index}.mp4`))
  for (const [index, { start, end }] of task.talkSegments!.entries()) {
    // Counted in frames, and held when one is missing: a part that is too short would shift all that follow.
    const frames = Math.round(end * FPS) - Math.round(start * FPS)
    const picture = `fps=${FPS},${fit}setsar=1,tpad=stop_mode=clone:stop_duration=1`
    const encode = ['-c:v', 'libx264', '-preset', 'fast', '-crf', '20', '-pix_fmt', 'yuv420p']
    const cut = ['-an', '-vf', picture, '-frames:v', String(frames), ...encode, '-video_track_timescale', '12800']
    await command(ffmpeg, ['-y', '-v', 'error', '-i', videos[index]!, ...cut, pieces[index]!])
  }
  const list = join(folder, 'concat.txt')
  await writeFile(list, pieces.map(listed).join('\n'))
  await makeOutputFolder(engine)
  const target = outputFile(engine, task)
  const part = `${target}.part.mp4`
  const { duration } = speech.media!
  const sources = ['-f', 'concat', '-safe', '0', '-i', list, '-i', engine.file(speech.outputId)]
  const streams = ['-map', '0:v', '-map', '1:a', '-t', String(duration), '-c:v', 'copy', '-c:a', 'aac']
  await command(ffmpeg, ['-y', '-v', 'error', ...sources, ...streams, '-movflags', '+faststart', part])
  const check = {
    accepts: (media: MediaInfo) => media.video && media.audio && Math.abs(media.duration - duration) <= 0.25,
    otherwise: '完整口播拼接校验失败，请继续原任务',
  }
  return acceptPart(engine, task, [part, target], check, { stage: 'complete', progress: 100, message: '' })
}

/** All parts take the size of the first. */
async function canvas(video: string): Promise<string> {
  const { width, height } = await probe(video)
  const size = `${width}:${height}`
  return `scale=${size}:force_original_aspect_ratio=decrease,pad=${size}:(ow-iw)/2:(oh-ih)/2,`
}
