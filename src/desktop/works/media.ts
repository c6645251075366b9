import type { MediaMetadata } from '../../shared/library/media.ts'
import { ffprobe, readStreams, runMedia } from '../base/media.ts'
import type { ProgramError, ProgramOptions } from '../base/programs.ts'

// The media programs as works and publishing use them: what fails tells the user why.

export interface MediaRun extends Omit<ProgramOptions, 'limit' | 'onOutput'> {
  /** Is told how much is done, from 0 to 1, of an output of `duration` seconds: FFmpeg's `-progress pipe:1`. */
  onProgress?(part: number): void
  duration?: number
}

/** Runs a media program and answers what it printed; with `onProgress` that is nothing. */
export async function execute(
  program: string,
  args: string[],
  { onProgress, duration = 0, ...options }: MediaRun = {},
): Promise<string> {
  const onOutput = onProgress && progressReader(part => duration && onProgress(Math.min(1, part / duration)))
  try {
    return (await runMedia(program, args, { ...options, onOutput })).stdout
  } catch (error) {
    if (options.signal?.aborted) throw new Error('任务已取消', { cause: error })
    const { started, output } = error as ProgramError
    if (!started) throw new Error(`本地媒体引擎无法启动：${output}`, { cause: error })
    const reason = output.trim().split('\n').slice(-5).join('\n').slice(-6000) || '进程异常退出或超时'
    throw new Error(`媒体处理失败：${reason}`, { cause: error })
  }
}

function progressReader(tell: (seconds: number) => void): (text: string) => void {
  let rest = ''
  return text => {
    const lines = (rest + text).split('\n')
    rest = lines.pop()!
    for (const line of lines) {
      const [, time] = /^out_time_us=(\d+)/.exec(line) ?? []
      if (time) tell(Number(time) / 1e6)
    }
  }
}

/** What a media file holds, and for how long it shows a picture. */
export async function probe(file: string, signal?: AbortSignal): Promise<MediaMetadata> {
  const run = (program: string, args: string[]) => execute(program, args, { signal, timeout: 90_000 })
  const { picture, sound, width, height, duration } = await readStreams(file, run)
  return {
    duration: Number(picture?.duration) || duration || 0,
    width,
    height,
    codec: picture?.codec_name ?? '',
    pixelFormat: picture?.pix_fmt ?? '',
    audio: !!sound,
    audioCodec: sound?.codec_name ?? '',
    video: !!picture,
  }
}

/** Where FFmpeg has to look for the picture that a player shows at a time: its own search gives the one after it. */
export async function shownAt(file: string, time: number, signal?: AbortSignal): Promise<number> {
  const entries = ['-show_entries', 'packet=pts_time,dts_time:format=start_time']
  const near = ['-select_streams', 'v:0', '-read_intervals', `${time}%${time + 1}`]
  const args = ['-v', 'error', ...near, ...entries, '-of', 'json', file]
  const answer = JSON.parse(await execute(ffprobe, args, { signal, timeout: 30_000 })) as {
    packets?: { pts_time?: string; dts_time?: string }[]
    format?: { start_time?: string }
  }
  const start = Number(answer.format?.start_time) || 0
  const times = (answer.packets ?? []).map(packet => Number(packet.pts_time ?? packet.dts_time) - start)
  const shown = Math.max(0, ...times.filter(at => at <= time))
  return Math.max(0, shown - 0.0005) // times are rounded
}
