/*
 * Turns a list of cuts into one finished MP4 by running FFmpeg in two stages. First each clip is
 * encoded by itself into a temporary folder, with the same size, frame rate and sound format, so
 * the pieces can be joined without encoding the picture again. Then they are joined, mixed with
 * the additional tracks and, if there are cues, captioned into a hidden file beside the output.
 * Only after that file was probed and found whole does it take the output's name. Progress runs to
 * 0.9 for the clips, to 0.99 for the joining and to 1 at the end.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileStamp } from '../../../desktop/base/file-stamp.ts'
import { placeFile, rmSync } from '../../../desktop/base/files.ts'
import { ffmpeg } from '../../../desktop/base/media.ts'
import { execute, probe } from '../../../desktop/works/media.ts'
import { frameMode, outputDimensions, ratioParts, validResolution } from '../../../shared/creation/output-format.ts'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import { ass, validateCues } from '../../shared/captions.ts'

// Joins pieces of videos: each is brought to one size, then all are joined, mixed with more sound and given captions.

interface SourceFile {
  /**
   * Size and mtime are those noted when the file was chosen; a file that differs from them now is
   * refused.
   */
  path: string
  size: number
  mtime: number
}

export interface Clip extends SourceFile {
  start: number // seconds, as all times here
  end: number
  mute: boolean
  /** How long its last picture stays. */
  hold?: number
  /** How long a whole video is repeated. */
  loopDuration?: number
}

interface Track extends SourceFile {
  /**
   * Where in the finished video the track begins, not where in its own file.
   */
  start: number
  volume: number
  loop?: boolean
}

export interface SpliceConfig {
  clips: Clip[]
  resolution: string
  ratio: string
  mute: boolean
  cues?: unknown
  subtitleStyle?: object
  audio?: Track[]
  originalVolume?: number
}

type CheckedClip = Clip & { metadata: MediaMetadata }

/**
 * FFmpeg must not wait for input or ask before overwriting, as nobody is there to answer.
 * Replacing the user's file is prevented by render instead.
 */
const START = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-y']
const H264 = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-threads', '2']

/**
 * A cut from 0 to 0.5 with a hold of 0.5 lasts 1 second. A loopDuration replaces the whole sum,
 * the hold included.
 */
const lengthOf = ({ start, end, hold = 0, loopDuration }: Clip): number => loopDuration ?? end - start + hold
export const dimensions = (config: SpliceConfig): [number, number] => outputDimensions(config)

const isUnchanged = ({ path, size, mtime }: SourceFile): boolean => {
  const file = fileStamp(path)
  return file?.size === size && file.mtime === mtime
}

export async function validate(config: SpliceConfig, signal?: AbortSignal): Promise<CheckedClip[]> {
  const { clips, resolution, ratio, mute } = config
  const isList = Array.isArray(clips) && clips.length > 0 && clips.length <= 200
  if (!isList || !validResolution(resolution) || !ratioParts(ratio) || typeof mute !== 'boolean')
    throw new Error('请选择 1–200 个视频片段，并填写输出规格')
  const checked: CheckedClip[] = []
  for (const clip of clips) {
    const { start, end, mute, path, hold = 0, loopDuration } = clip
    const isCut = start >= 0 && end > start && Number.isFinite(end) && typeof mute === 'boolean' && !!path
    // A loop starts at 0, is at least as long as the video and ends by 600 seconds.
    const isLoop = loopDuration === undefined || (start === 0 && loopDuration >= end && loopDuration <= 600)
    if (!isCut || !isLoop || !(hold >= 0 && hold <= 120)) throw new Error('裁剪范围无效')
    // Checked before probing, which costs a process for each clip.
    if (!isUnchanged(clip)) throw new Error('素材已移动或变更，请重新导入并调整片段')
    const metadata = await probe(path, signal)
    const { video, duration } = metadata
    // An end up to 0.05 seconds past the real one passes as rounding and is cut back below: with a
    // duration of 5, an end of 5.04 becomes 5 and 5.06 is refused.
    if (!video || !(duration > 0) || end > duration + 0.05) throw new Error('视频不可读取，或裁剪结束时间超出原视频')
    // FFmpeg repeats the whole input file, so a loop of a shortened clip would bring back the part
    // that was cut off.
    if (loopDuration !== undefined && Math.abs(end - duration) > 0.05) throw new Error('循环片段必须使用完整视频')
    checked.push({ ...clip, end: Math.min(end, duration), metadata })
  }
  return checked
}

export interface SpliceRun {
  signal?: AbortSignal
  onProgress?(done: { progress: number; phase: string }): void
  tempRoot?: string
}

/** Writes the joined video to a new file, or leaves no trace. */
export async function render(config: SpliceConfig, output: string, run: SpliceRun = {}): Promise<MediaMetadata> {
  const { signal, onProgress = () => {}, tempRoot = dirname(output) } = run
  const clips = await validate(config, signal)
  // Asked before any encoding, so a taken name fails early.
  if (existsSync(output)) throw new Error('输出文件已存在，请选择新文件名')
  const [width, height] = dimensions(config)
  const total = clips.reduce((sum, clip) => sum + lengthOf(clip), 0)
  const folder = mkdtempSync(join(tempRoot, 'kesto-render-'))
  // Lies in the output's own folder, even if tempRoot is elsewhere, so that putting it in place
  // stays on one file system.
  const part = join(dirname(output), `.kesto-${randomUUID()}.mp4`)
  try {
    let done = 0
    for (const [at, clip] of clips.entries()) {
      const phase = `处理片段 ${at + 1}/${clips.length}`
      // Weighted by length, not by number of clips. With clips of 1 and 0.8 seconds, half of the
      // second gives (1 + 0.4) / 1.8 × 0.9 = 0.7.
      const tell = (share: number) => onProgress({ progress: ((done + lengthOf(clip) * share) / total) * 0.9, phase })
      tell(0)
      const args = clipArguments(clip, config, [width, height], join(folder, `clip-${at}.mkv`))
      await execute(ffmpeg, args, { signal, duration: lengthOf(clip), onProgress: tell })
      done += lengthOf(clip)
    }
    onProgress({ progress: 0.9, phase: '合并成片' })
    await joinClips({ config, clips, total, folder, part, size: [width, height], signal, onProgress })

    const info = await probe(part, signal)
    const isWhole = info.video && info.audio && info.width === width && info.height === height
    // Each clip may round to whole frames, so the tolerance grows with their number: 0.3 seconds
    // for up to four clips, 0.7 for ten.
    if (!isWhole || Math.abs(info.duration - total) > Math.max(0.3, 0.07 * clips.length))
      throw new Error('成片校验失败，未发布输出文件')
    placeFile(part, output)
    onProgress({ progress: 1, phase: '导出完成' })
    return info
  } finally {
    // Runs after success, failure and abort alike, so neither the pieces nor an unplaced result
    // stay behind.
    rmSync(folder, { recursive: true, force: true })
    rmSync(part, { force: true })
  }
}

/** One clip in the size of the output, with its own sound or silence. */
function clipArguments(clip: CheckedClip, config: SpliceConfig, [width, height]: [number, number], target: string) {
  const { path, start, hold = 0, loopDuration, metadata } = clip
  // A clip without usable sound gets a silent track instead of none, because joining expects the
  // same streams in each piece.
  const hasSound = metadata.audio && !config.mute && !clip.mute
  const silence = ['-f', 'lavfi', '-i', 'anullsrc=channel_layout=stereo:sample_rate=48000']
  const loop = loopDuration === undefined ? [] : ['-stream_loop', '-1']
  // Options before -i apply to the input that follows, so loop and start concern the video alone.
  // Silence comes second, which is why the sound is then mapped from input 1.
  const input = [...loop, '-ss', String(start), '-i', path, ...(hasSound ? [] : silence)]
  // Cover enlarges until the frame is full and crops the middle; otherwise the picture is shrunk
  // and padded. For 1440×1080 into 720×720, the first gives 960×720 and loses 120 at each side,
  // the second gives 720×540 with bars of 90.
  const fit =
    frameMode(config.ratio, metadata.width, metadata.height) === 'cover'
      ? `scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height}:(iw-ow)/2:(ih-oh)/2`
      : `scale=${width}:${height}:force_original_aspect_ratio=decrease,pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2`
  const picture = `tpad=stop_mode=clone:stop_duration=${hold},${fit},setsar=1,fps=30,format=yuv420p`
  // Bounds the output, and it is needed: generated silence, apad and a looped input have no end of
  // their own.
  const streams = ['-t', String(lengthOf(clip)), '-map', '0:v:0', '-map', hasSound ? '0:a:0' : '1:a:0']
  // The pieces keep lossless sound, so it is compressed with loss only once, when they are joined.
  const sound = ['-af', 'aresample=48000,apad', '-c:a', 'flac', '-ar', '48000', '-ac', '2', '-sample_fmt', 's16']
  return [...START, ...input, ...streams, '-vf', picture, ...H264, ...sound, '-progress', 'pipe:1', target]
}

interface Joining {
  config: SpliceConfig
  clips: CheckedClip[]
  total: number
  folder: string
  part: string
  size: [number, number]
  signal?: AbortSignal
  onProgress: NonNullable<SpliceRun['onProgress']>
}

async function joinClips({ config, clips, total, folder, part, size, signal, onProgress }: Joining): Promise<void> {
  // Plain relative names, which FFmpeg accepts under -safe 1. They resolve because the joining
  // runs with the folder as its working directory.
  writeFileSync(join(folder, 'concat.txt'), clips.map((_, at) => `file 'clip-${at}.mkv'`).join('\n'))
  const cues = validateCues(config.cues ?? [], total)
  if (cues.length)
    writeFileSync(join(folder, 'subtitles.ass'), ass(cues, ...size, config.subtitleStyle, process.platform))
  const { inputs, graph } = await mix(config, total, folder, signal)
  const input = [...START, '-filter_complex_threads', '1', '-f', 'concat', '-safe', '1', '-i', 'concat.txt', ...inputs]
  // Captions are drawn into the picture, which forces a new encoding. Without them the picture is
  // copied, which is faster and loses nothing.
  const picture = cues.length ? ['-vf', 'ass=subtitles.ass', ...H264] : ['-c:v', 'copy']
  const sound = ['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-ac', '2']
  const streams = ['-filter_complex', graph, '-map', '0:v:0', '-map', '[mixed]', ...picture, '-t', String(total)]
  const phase = cues.length ? '混音与字幕渲染' : '混音与合并'
  const tell = (share: number) => onProgress({ progress: 0.9 + share * 0.09, phase })
  const args = [...input, ...streams, ...sound, '-movflags', '+faststart', '-progress', 'pipe:1', part]
  await execute(ffmpeg, args, { signal, cwd: folder, duration: total, onProgress: tell })
}

const isVolume = (value: unknown) => typeof value === 'number' && value >= 0 && value <= 2

/** The clips' own sound and the tracks beside it, as FFmpeg mixes them. */
async function mix(
  { audio = [], originalVolume = 1 }: SpliceConfig,
  total: number,
  folder: string,
  signal?: AbortSignal,
) {
  if (!Array.isArray(audio) || audio.length > 100) throw new Error('音轨配置无效')
  const volumeError = new Error('音量需为 0–2')
  if (!isVolume(originalVolume)) throw volumeError
  const inputs: string[] = []
  // The clips' sound is padded and cut to exactly the total, because amix takes its length from
  // this first branch.
  const branches = [`[0:a]aresample=48000,apad,atrim=duration=${total},volume=${originalVolume}[a0]`]
  for (const [at, track] of audio.entries()) {
    const { path, start, volume, loop } = track
    if (!isUnchanged(track)) throw new Error('音频素材已变更，请重新选择')
    if (!(start >= 0 && start < total)) throw new Error('音轨开始时间超出成片')
    const rest = total - start
    let file = path
    // The repeated track is written to a file first. Its time limit is twice the length of the
    // video, at least 30 seconds: a total of 60 seconds allows 120.
    if (loop) {
      file = join(folder, `loop-${at}.wav`)
      const repeat = ['-v', 'error', '-nostdin', '-y', '-stream_loop', '-1', '-i', path, '-t', String(rest)]
      const form = ['-vn', '-ar', '48000', '-ac', '2', file]
      await execute(ffmpeg, [...repeat, ...form], { signal, timeout: Math.max(30_000, total * 2000) })
    }
    if (!isVolume(volume)) throw volumeError
    inputs.push('-i', file)
    const delay = Math.round(start * 1000)
    // Cut first, then delayed, as the rest is counted from the track's own beginning. With a total
    // of 1.8 and a start of 0.3, 1.5 seconds are kept and moved by 300 ms on both channels.
    const cut = `atrim=0:${Math.max(0.01, rest)},adelay=${delay}|${delay}`
    // Input 0 is the joined clips, so the first track is input 1, and its label carries the same
    // number.
    branches.push(`[${at + 1}:a]aresample=48000,volume=${volume},${cut}[a${at + 1}]`)
  }
  const labels = branches.map((_, at) => `[a${at}]`).join('')
  // With normalize=0 a track's volume doesn't drop when others are added. The sum can then grow
  // too loud, and the limiter holds its peaks at 0.95.
  const mixed = `${labels}amix=inputs=${branches.length}:duration=first:normalize=0,alimiter=limit=0.95:level=0[mixed]`
  return { inputs, graph: [...branches, mixed].join(';') }
}
