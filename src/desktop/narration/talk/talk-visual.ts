import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Character } from '../../../shared/library/library.ts'
import { deriveTalkFrame, ratioValue } from '../../../shared/narration/talk-format.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'

const MOST_BYTES = 100 << 20

export async function inputFile(engine: Engine, name: string): Promise<string> {
  const folder = join(engine.root, 'talk-inputs')
  await mkdir(folder, { recursive: true })
  return join(folder, name)
}

/** The presenter's video in the frame that was asked for: whole, on a blurred copy of itself where it does not reach. */
export async function prepareTalkVisual(engine: Engine, character: Character, task: Task<'talk'>): Promise<string> {
  const video = engine.file(character.videoId)
  const { resolution, aspectRatio = 'source' } = task.payload
  const isFitting = Math.abs(character.width / character.height - ratioValue(aspectRatio)) < 0.002
  if (!resolution || aspectRatio === 'source' || isFitting) return video
  const { width, height } = deriveTalkFrame({ ...character, resolution, aspectRatio })
  const frame = `${width}:${height}:force_original_aspect_ratio`
  const graph = [
    '[0:v]split[back][front]',
    `[back]scale=${frame}=increase,crop=${width}:${height},boxblur=20:2[blurred]`,
    `[front]scale=${frame}=decrease:force_divisible_by=2[whole]`,
    '[blurred][whole]overlay=(W-w)/2:(H-h)/2,setsar=1,format=yuv420p[framed]',
  ].join(';')
  const output = await inputFile(engine, `${task.id}.mp4`)
  const encode = ['-r', '25', '-c:v', 'libx264', '-preset', 'fast', '-crf', '20', '-movflags', '+faststart', output]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', video, '-filter_complex', graph, '-map', '[framed]', ...encode])
  const made = await probe(output)
  if (!made.video || made.width !== width || made.height !== height || made.bytes > MOST_BYTES)
    throw new Error('目标比例视频准备失败或超过100MB，请选择其他清晰度')
  return output
}
