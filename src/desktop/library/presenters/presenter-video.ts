import { mkdtemp, readFile, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { PickedPresenter } from '../../../shared/library/library.ts'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { rm } from '../../base/files.ts'
import { command, ffmpeg, ffprobe, readStreams, type Stream } from '../../base/media.ts'
import { pixelWidth, SQUARE, usualColours } from '../../base/plain-picture.ts'

// Videos of people as phones, cameras and browsers write them. The page and the services get them in a form that both
// can show.

const SHORTEST = 1 // seconds
const LONGEST = 30
const LARGEST = 100 << 20

export interface Footage extends MediaInfo {
  /** It can be shown as it is. */
  isPlain: boolean
  picture?: Stream
}

export const isPresenterFile = (file: string): boolean => /\.(mp4|mov|webm)$/i.test(file)

export async function readFootage(file: string): Promise<Footage> {
  const { picture, sound, duration, ...sides } = await readStreams(file)
  const { size: bytes } = await stat(file)
  const isKnown = Number.isFinite(duration)
  return {
    ...sides,
    duration: picture && !isKnown && bytes <= LARGEST ? await lastMoment(file) : duration,
    video: !!picture,
    audio: !!sound,
    fps: picture?.avg_frame_rate,
    bytes,
    picture,
    isPlain: isKnown && !!picture && isPlain(picture),
  }
}

const isPlain = (picture: Stream) =>
  /^(h264|vp8|vp9|av1)$/.test(picture.codec_name ?? '') &&
  /^yuvj?420p$/.test(picture.pix_fmt ?? '') &&
  pixelWidth(picture) === 1 &&
  !usualColours(picture).length

/** What browsers record says nowhere how long it is. */
async function lastMoment(file: string): Promise<number> {
  const times = ['-select_streams', 'v:0', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0']
  const told = await command(ffprobe, ['-v', 'error', ...times, file])
  return Math.max(...told.split(/[\s,]+/).flatMap(time => (time ? [Number(time) || 0] : [])))
}

/** Why a video can't become a presenter. */
export function problemOf(file: string, { video, duration, bytes }: MediaInfo): string | undefined {
  if (!isPresenterFile(file)) return '请选择 MP4、MOV 或 WebM 格式的人物视频'
  if (!video) return '文件里没有视频画面，请选择人物视频'
  if (bytes > LARGEST) return `文件有 ${Math.ceil(bytes / (1 << 20))} MB，人物视频最大 100 MB`
  if (!(duration >= SHORTEST && duration <= LONGEST))
    return `视频长 ${Math.round(10 * duration) / 10} 秒，人物视频需要 1–30 秒`
  return undefined
}

const EVEN = 'scale=trunc(iw/2)*2:trunc(ih/2)*2'
const SMALL = "scale='min(640,iw)':'min(640,ih)':force_original_aspect_ratio=decrease:force_divisible_by=2"

/** Writes a copy that any player shows as it was filmed. */
export async function writePlain(file: string, picture: Stream, target: string, { small = false } = {}): Promise<void> {
  const filters = [SQUARE, small ? SMALL : EVEN, ...usualColours(picture), 'format=yuv420p']
  const quality = small
    ? ['-preset', 'ultrafast', '-crf', '26', '-r', '15', '-c:a', 'aac', '-b:a', '64k']
    : ['-preset', 'veryfast', '-crf', '17', '-maxrate', '24M', '-bufsize', '24M', '-c:a', 'aac']
  const streams = ['-map', '0:v:0', '-map', '0:a:0?', '-vf', filters.join(), '-c:v', 'libx264', ...quality]
  await command(ffmpeg, ['-y', '-v', 'error', '-i', file, ...streams, '-movflags', '+faststart', target])
}

/** Looks at a video that the user picked, before anything is made of it. */
export async function openPresenter(file: string): Promise<PickedPresenter> {
  const footage = await readFootage(file)
  const problem = problemOf(file, footage)
  if (problem) throw new Error(problem)
  const { width, height, duration, isPlain, picture } = footage
  if (isPlain) return { width, height, duration }
  const folder = await mkdtemp(join(tmpdir(), 'lanyin-person-'))
  try {
    const copy = join(folder, `${basename(file)}.mp4`)
    await writePlain(file, picture!, copy, { small: true })
    return { width, height, duration, copy: `data:video/mp4;base64,${await readFile(copy, 'base64')}` }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
