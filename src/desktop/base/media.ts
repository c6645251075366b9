import { stat } from 'node:fs/promises'
import { DISK_FULL, isDiskFull } from '../../shared/errors/disk-full.ts'
import type { MediaInfo } from '../../shared/library/media.ts'
import { type Coding, pixelWidth } from './plain-picture.ts'
import { ProgramError, type ProgramOptions, runProgram } from './programs.ts'

// The FFmpeg programs: those that ship with the application, else those on the path.

export const ffmpeg = process.env.LANYIN_FFMPEG ?? 'ffmpeg'
export const ffprobe = process.env.LANYIN_FFPROBE ?? 'ffprobe'

const OLDEST = [4, 4] // knows all that we ask of it

/** Why the media programs can't do our work, in the user's words; undefined when they can. */
export async function mediaTrouble(): Promise<string | undefined> {
  try {
    for (const program of [ffmpeg, ffprobe]) {
      const { stdout } = await runProgram(program, ['-version'], { timeout: 20_000 })
      const version = /version n?(\d+)\.(\d+)/.exec(stdout)?.slice(1).map(Number) // builds of a day have none
      if (version && (version[0]! - OLDEST[0]! || version[1]! - OLDEST[1]!) < 0)
        return `FFmpeg ${version.join('.')} 版本过旧，请安装 ${OLDEST.join('.')} 或更新的版本后重试`
    }
    return undefined
  } catch {
    return '缺少媒体组件 FFmpeg，请重新解压完整的安装包，或安装 FFmpeg 后重试'
  }
}

const PICTURE = /%\d*d.*\.(png|jpe?g|webp)$/i

/** Runs a media program; who calls it says what a failure means. */
export const runMedia = (program: string, args: string[], options?: ProgramOptions) =>
  runProgram(program, literally(program, args), options)

/** The arguments with a word that a picture is just that one: FFmpeg takes `%03d` in a path for a series of pictures. */
function literally(program: string, args: string[]): string[] {
  const last = args.length - 1
  return args.flatMap((argument, at) => {
    if (argument === '-i' && PICTURE.test(args[at + 1] ?? '')) return ['-pattern_type', 'none', argument]
    if (at !== last || !PICTURE.test(argument) || args[at - 1] === '-i') return [argument]
    return program === ffprobe ? ['-pattern_type', 'none', argument] : ['-update', '1', argument]
  })
}

/** A line of a list of files that FFmpeg joins. */
export const listed = (file: string): string => `file '${file.replaceAll("'", "'\\''")}'`

/** A media program that failed. `localDefinitive`: trying again would end the same way. */
export class MediaError extends Error {
  readonly localDefinitive: boolean
  /** It has read what it was given, and could make nothing of it. */
  readonly isUnreadable: boolean

  constructor(cause: unknown) {
    const isFull = cause instanceof ProgramError && isDiskFull(cause.output)
    super(isFull ? DISK_FULL : '本机媒体处理失败，请检查视频或音频文件', { cause })
    this.localDefinitive = cause instanceof ProgramError && cause.definitive
    this.isUnreadable = this.localDefinitive && (cause as ProgramError).started && !isFull
  }
}

export async function command(program: string, args: string[]): Promise<string> {
  try {
    return (await runMedia(program, args)).stdout
  } catch (error) {
    throw new MediaError(error)
  }
}

/** What a picture stream says of the way it is held. */
interface Held {
  tags?: { rotate?: string }
  side_data_list?: { rotation?: number }[]
}

/** Do players lay the picture on its side? Phones film in one way and mark in which one they were held. */
function isTurned({ side_data_list, tags }: Held): boolean {
  const marked = side_data_list?.find(({ rotation }) => rotation !== undefined)?.rotation
  return Math.abs(Number(marked ?? tags?.rotate ?? 0) % 180) === 90
}

export interface Stream extends Held, Coding {
  codec_type: string
  codec_name?: string
  pix_fmt?: string
  width?: number
  height?: number
  avg_frame_rate?: string
  duration?: string
  disposition?: { attached_pic?: number }
}

/** What a player takes of a file's streams, with the sides as they appear: a cover picture is no video. */
export function playedStreams(streams: Stream[] = []) {
  const picture = streams.find(({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic)
  const sound = streams.find(({ codec_type }) => codec_type === 'audio')
  const { height = 0 } = picture ?? {}
  const width = Math.round((picture?.width ?? 0) * pixelWidth(picture ?? {}))
  return { picture, sound, ...(picture && isTurned(picture) ? { width: height, height: width } : { width, height }) }
}

/** How a camera was held stands in a photo itself, not in its stream. */
async function markOfPhoto(file: string, run: typeof command): Promise<Held['side_data_list']> {
  const first = ['-read_intervals', '%+#1', '-show_entries', 'frame_side_data=rotation', '-of', 'json']
  const { frames } = JSON.parse(await run(ffprobe, ['-v', 'error', ...first, file])) as { frames?: Held[] }
  return frames?.[0]?.side_data_list
}

/** A playlist holds no media, only the places of others that a move or a deletion leaves behind, whatever it is called. */
const PLAYLIST = /^(hls|dash|concat|imf)\b/

/** The same of a file, and how long it says that it is: not a number for a picture. */
export async function readStreams(file: string, run = command) {
  const answer = await run(ffprobe, ['-v', 'error', '-show_streams', '-show_format', '-of', 'json', file])
  const { streams: found, format } = JSON.parse(answer) as {
    streams?: Stream[]
    format?: { duration?: string; format_name?: string }
  }
  const streams = PLAYLIST.test(format?.format_name ?? '') ? [] : found
  const [photo] = streams?.length === 1 && streams[0]!.codec_name === 'mjpeg' ? streams : []
  if (photo) photo.side_data_list ??= await markOfPhoto(file, run)
  return { ...playedStreams(streams), duration: Number(format?.duration ?? Number.NaN) }
}

export async function probe(file: string): Promise<MediaInfo> {
  const { picture, sound, ...sizes } = await readStreams(file)
  const { size: bytes } = await stat(file)
  return { ...sizes, video: !!picture, audio: !!sound, fps: picture?.avg_frame_rate, bytes }
}
