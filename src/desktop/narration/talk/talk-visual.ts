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
const FINER = 4 // times as fine is the shape in which the picture melts into it
const BLACK = 16 // of a video's 255

/**
 * Filters that put a whole picture into a frame. Where it doesn't reach, its own edges go on, far out of focus, and it
 * melts into them: a copy that covers the frame would have a second head beside the first one.
 */
export function wholeIn({ width, height }: Sides, picture: Sides): string {
  const less = SOFT / Math.max(width, height)
  const [across, down] = [Math.round(less * width), Math.round(less * height)]
  const scale = Math.min(across / picture.width, down / picture.height)
  const [x, y] = [Math.ceil((across - scale * picture.width) / 2), Math.ceil((down - scale * picture.height) / 2)]
  const [left, top] = [x, y].map(edge => edge && FINER * edge + 5) as [number, number] // what melts ends before the edges
  const [wide, high] = [FINER * across, FINER * down]
  const enlarged = `scale=${width}:${height}:flags=bicubic`
  return [
    'split=3[back][front][shape]',
    `[back]scale=${across - 2 * x}:${down - 2 * y}:flags=area,format=yuv444p,pad=${across}:${down}:${x}:${y},` +
      `fillborders=${x}:${x}:${y}:${y}:smear,boxblur=8:2,${enlarged}[backdrop]`,
    `[front]scale=${width}:${height}:force_original_aspect_ratio=decrease,pad=${width}:${height}:-1:-1,format=yuv444p[whole]`,
    `[shape]scale=${wide - 2 * left}:${high - 2 * top},format=gray,lut=255,pad=${wide}:${high}:${left}:${top},` +
      `boxblur=2:2,lut=1.07*(val-${BLACK}),${enlarged},mergeplanes=0x000000:yuv444p[mask]`,
    '[backdrop][whole][mask]maskedmerge,setsar=1,format=yuv420p',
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
