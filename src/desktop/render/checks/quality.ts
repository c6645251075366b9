/*
 * Decodes a finished video with FFmpeg and turns its log into a report for the user. `inspect`
 * leads the way: the log goes through `parseAnalysis`, and `checksOf` judges the numbers together
 * with the layout measured elsewhere. The worst verdict among fail and warning becomes the status
 * of the whole report, and the manual check has no influence on it.
 */
import type { MediaInfo } from '../../../shared/library/media.ts'
import type { QualityCheck, QualityReport } from '../../../shared/video/render-plan.ts'
import { ffmpeg, runMedia } from '../../base/media.ts'
import type { LayoutReport } from './layout-check.ts'

// What is examined in a finished video. The report informs the user; only a tool that fails stops the render.

export interface MediaAnalysis {
  blackSegments: { start: number; end: number; duration: number }[]
  blackSeconds: number
  meanDb: number | null // minus infinity for digital silence
  /**
   * Null when the log has no such line, which is judged differently from silence.
   */
  peakDb: number | null
  /**
   * Comes from the caller's media information, not from the log.
   */
  duration: number
}

/** Has FFmpeg read a finished video. */
export async function readVideo(args: string[]): Promise<{ stdout: string; stderr: string }> {
  try {
    return await runMedia(ffmpeg, args, { timeout: 300_000, limit: 12 << 20 })
  } catch (cause) {
    // The tool's own error travels along as the cause, while the user is told to keep the video
    // and check it again.
    throw new Error('成片解码或检查未完成，请保留原成片后重新检查', { cause })
  }
}

export function parseAnalysis(log: string, duration: number): MediaAnalysis {
  // A log without black stretches gives an empty list and a sum of 0.
  const black = /black_start:([\d.]+) black_end:([\d.]+) black_duration:([\d.]+)/g
  const blackSegments = [...log.matchAll(black)].map(([, start, end, length]) => ({
    start: Number(start),
    end: Number(end),
    duration: Number(length),
  }))
  const decibels = (name: string) => {
    // "-inf" needs a branch of its own, since Number would turn it into NaN. A name that is not in
    // the log gives null.
    const value = log.match(new RegExp(`${name}: *(-inf|[\\d.-]+) dB`))?.[1]
    return value === undefined ? null : value === '-inf' ? Number.NEGATIVE_INFINITY : Number(value)
  }
  return {
    blackSegments,
    blackSeconds: blackSegments.reduce((sum, segment) => sum + segment.duration, 0),
    meanDb: decibels('mean_volume'),
    peakDb: decibels('max_volume'),
    duration,
  }
}

/** A finished video may differ by a quarter of a second. */
export const lastsAsLong = (duration: number, expected: number): boolean =>
  Math.round(Math.abs(duration - expected) * 1000) <= 250

/**
 * FFmpeg can meet broken frames and still reach the end of the file, so its messages are searched
 * as well. A match only leads to a warning.
 */
const DAMAGE = /error while decoding|corrupt|invalid data found|decode_slice_header error|missing picture/i

interface Examined {
  damaged: boolean
  analysis: MediaAnalysis
  expectedDuration: number
  layout?: LayoutReport
}

/** The judgements, from what the tools measured. */
export function checksOf({ damaged, analysis, expectedDuration, layout }: Examined): QualityCheck[] {
  const { blackSeconds, duration, meanDb, peakDb } = analysis
  const check = (id: string, label: string, status: QualityCheck['status'], detail: string) => ({
    id,
    label,
    status,
    detail,
  })
  // With 10 seconds of video, 0.2 seconds of black warn and 8 fail. The floor of 0.2 keeps a video
  // of duration 0 from failing without any black.
  const black = blackSeconds >= Math.max(0.2, duration * 0.8) ? 'fail' : blackSeconds >= 0.2 ? 'warning' : 'pass'
  return [
    damaged
      ? check('decode', '完整解码', 'warning', '解码发现异常片段，请检查对应画面')
      : check('decode', '完整解码', 'pass', '音视频全片解码完成'),
    check(
      'duration',
      '时长',
      lastsAsLong(duration, expectedDuration) ? 'pass' : 'fail',
      `成片 ${duration.toFixed(2)} 秒 · 目标 ${expectedDuration.toFixed(2)} 秒`,
    ),
    check(
      'black',
      '黑帧',
      black,
      black === 'pass' ? '未检测到持续近黑画面' : `检测到 ${blackSeconds.toFixed(2)} 秒近黑画面，请检查是否为预期转场`,
    ),
    check('volume', '音量', ...volume(peakDb, meanDb)),
    check('captions', '字幕边界', ...captions(layout)),
    check('graphics', '分镜卡片边界', ...graphics(layout)),
    check('manual', '口型与内容', 'manual', '请完整播放，人工检查口型、人物自然度和素材语义'),
  ]
}

type Judgement = [status: QualityCheck['status'], detail: string]

function volume(peak: number | null, mean: number | null): Judgement {
  // Null has to be handled first, because Number.isFinite(null) is false and a missing value would
  // pass for silence.
  if (peak === null) return ['warning', '没有读到音量指标']
  if (!Number.isFinite(peak)) return ['fail', '音轨接近全静音']
  const detail = `峰值 ${peak.toFixed(1)} dBFS · 平均 ${(mean ?? Number.NaN).toFixed(1)} dBFS`
  if (peak < -50) return ['fail', detail]
  // A peak of -0.05 warns because it all but touches full scale, a mean below -35 because the
  // sound is faint. A missing mean counts as 0 here, so it raises no warning by itself.
  return [peak >= -0.1 || (mean ?? 0) < -35 ? 'warning' : 'pass', detail]
}

function captions(layout?: LayoutReport): Judgement {
  if (!layout) return ['warning', '字幕边界未自动完成，请人工检查']
  // Indexes count from zero, captions for the user from one: [1, 4] is shown as 2、5.
  const numbers = layout.overflow.map(index => index + 1).join('、')
  return numbers ? ['warning', `第 ${numbers} 条字幕可能超出画面`] : ['pass', '按实际字体测量，字幕位于画面内']
}

function graphics(layout?: LayoutReport): Judgement {
  if (!layout) return ['warning', '分镜卡片边界未完成检查，请人工确认']
  return layout.graphicsOverflow.length
    ? ['warning', '部分分镜卡片文字可能超出容器，请检查画面']
    : ['pass', '分镜卡片内容位于容器内']
}

export interface Inspected {
  file: string
  media: MediaInfo
  expectedDuration: number
  /** May still be measured while the video is decoded; nothing when that failed. */
  layout?: Promise<LayoutReport | undefined>
}

/** Decodes the whole video once and judges what was found. */
export async function inspect(video: Inspected): Promise<QualityReport> {
  const { file, media, expectedDuration } = video
  // Both streams are mapped by name, so FFmpeg refuses a file that lacks picture or sound. The
  // null output writes no video. blackdetect reports stretches from 0.2 seconds on, the same
  // length at which the black check begins to warn.
  const { stderr } = await readVideo([
    ...['-hide_banner', '-nostdin', '-i', file, '-map', '0:v:0', '-map', '0:a:0'],
    ...['-vf', 'blackdetect=d=0.2:pix_th=0.10:pic_th=0.98', '-af', 'volumedetect', '-f', 'null', '-'],
  ])
  // Awaited only after decoding, so that both can run side by side. Undefined turns the caption
  // and graphics checks into warnings.
  const layout = await video.layout
  const analysis = parseAnalysis(stderr, media.duration)
  const checks = checksOf({ damaged: DAMAGE.test(stderr), analysis, expectedDuration, layout })
  // JSON can't hold minus infinity, so the report carries null instead. The checks above have
  // already seen the raw value, and silence still fails.
  const finite = (value: number | null) => (Number.isFinite(value) ? value : null)
  return {
    version: 1,
    checkedAt: Date.now(),
    status: (['fail', 'warning'] as const).find(status => checks.some(check => check.status === status)) ?? 'pass',
    checks,
    analysis: { ...analysis, meanDb: finite(analysis.meanDb), peakDb: finite(analysis.peakDb) },
    layout,
    automaticOnly: true,
  }
}
