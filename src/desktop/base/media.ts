import { stat } from 'node:fs/promises'
import type { MediaInfo } from '../../shared/library/media.ts'
import { ProgramError, runProgram } from './programs.ts'

// The FFmpeg programs: those that ship with the application, else those on the path.

export const ffmpeg = process.env.LANYIN_FFMPEG ?? 'ffmpeg'
export const ffprobe = process.env.LANYIN_FFPROBE ?? 'ffprobe'

/** A media program that failed. `localDefinitive`: trying again would end the same way. */
export class MediaError extends Error {
  readonly localDefinitive: boolean

  constructor(cause: unknown) {
    super('本机媒体处理失败，请检查视频或音频文件', { cause })
    this.localDefinitive = cause instanceof ProgramError && cause.definitive
  }
}

export async function command(program: string, args: string[]): Promise<string> {
  try {
    return (await runProgram(program, args)).stdout
  } catch (error) {
    throw new MediaError(error)
  }
}

interface Stream {
  codec_type: string
  width?: number
  height?: number
  avg_frame_rate?: string
}

export async function probe(file: string): Promise<MediaInfo> {
  const answer = await command(ffprobe, ['-v', 'error', '-show_streams', '-show_format', '-of', 'json', file])
  const { streams = [], format } = JSON.parse(answer) as { streams?: Stream[]; format?: { duration?: string } }
  const picture = streams.find(stream => stream.codec_type === 'video')
  return {
    duration: Number(format?.duration ?? Number.NaN),
    width: picture?.width ?? 0,
    height: picture?.height ?? 0,
    video: !!picture,
    audio: streams.some(stream => stream.codec_type === 'audio'),
    fps: picture?.avg_frame_rate,
    bytes: (await stat(file)).size,
  }
}
