import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { OutputFrame } from '../../../shared/creation/output-frame.ts'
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

type Sides = Pick<OutputFrame, 'width' | 'height'>

const SOFT = 64 // pixels of a backdrop's longer side, before it is enlarged

/**
 * Filters that put a whole picture into a frame. Where it doesn't reach, its own edges go on, far out of focus: a copy
 * that covers the frame would have a second head beside the first one.
 */
export function wholeIn({ width, height }: Sides, picture: Sides): string {
  const less = SOFT / Math.max(width, height)
  const [across, down] = [Math.round(less * width), Math.round(less * height)]
  const scale = Math.min(across / picture.width, down / picture.height)
  const [x, y] = [Math.ceil((across - scale * picture.width) / 2), Math.ceil((down - scale * picture.height) / 2)]
  const small = `scale=${across - 2 * x}:${down - 2 * y},format=yuv444p,pad=${across}:${down}:${x}:${y}`
  const soft = `fillborders=${x}:${x}:${y}:${y}:smear,boxblur=4:2`
  return [
    'split[back][front]',
    `[back]${small},${soft},scale=${width}:${height}:flags=bicubic[backdrop]`,
    `[front]scale=${width}:${height}:force_original_aspect_ratio=decrease:force_divisible_by=2[whole]`,
    '[backdrop][whole]overlay=(W-w)/2:(H-h)/2,setsar=1,format=yuv420p',
  ].join(';')
}

/** The presenter's video in the frame that was asked for: whole, and where it does not reach, its surroundings go on. */
export async function prepareTalkVisual(engine: Engine, character: Character, task: Task<'talk'>): Promise<string> {
  const video = engine.file(character.videoId)
  const { resolution, aspectRatio = 'source' } = task.payload
  const isFitting = Math.abs(character.width / character.height - ratioValue(aspectRatio)) < 0.002
  if (!resolution || aspectRatio === 'source' || isFitting) return video
  const frame = deriveTalkFrame({ ...character, resolution, aspectRatio })
  const output = await inputFile(engine, `${task.id}.mp4`)
  const encode = ['-r', '25', '-c:v', 'libx264', '-preset', 'fast', '-crf', '20', '-movflags', '+faststart', output]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', video, '-an', '-vf', wholeIn(frame, character), ...encode])
  const made = await probe(output)
  if (!made.video || made.width !== frame.width || made.height !== frame.height || made.bytes > MOST_BYTES)
    throw new Error('目标比例视频准备失败或超过100MB，请选择其他清晰度')
  return output
}
