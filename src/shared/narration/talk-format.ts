import type { OutputFrame } from '../creation/output-frame.ts'

// The formats of a talking-head video, as the page offers them and the back end accepts them.

export const talkResolutions = ['720p', '1080p', '2k', '4k'] as const
export const talkRatios = ['source', '9:16', '16:9', '3:4', '4:3'] as const
export type TalkResolution = (typeof talkResolutions)[number]
export type TalkRatio = (typeof talkRatios)[number]

/** The sides of each resolution's 16:9 frame. */
const SIDES: Record<string, [long: number, short: number]> = {
  '720p': [1280, 720],
  '768p': [1366, 768], // only of high quality
  '1080p': [1920, 1080],
  '2k': [2560, 1440],
  '4k': [3840, 2160],
}

export const isOneOf = <T extends string>(list: readonly T[], value: unknown): value is T =>
  (list as readonly unknown[]).includes(value)

export function validateTalkFormat(
  resolution?: string,
  aspectRatio: string = 'source',
): { resolution?: TalkResolution; aspectRatio: TalkRatio } {
  if (resolution !== undefined && !isOneOf(talkResolutions, resolution)) throw new Error('请选择有效的视频清晰度')
  if (!isOneOf(talkRatios, aspectRatio)) throw new Error('请选择有效的视频比例')
  return { resolution, aspectRatio }
}

/** Width divided by height of a ratio such as "9:16". */
export function ratioValue(ratio: string): number {
  const [width, height] = ratio.split(':').map(Number)
  return width! / height!
}

const USUAL = [...talkRatios.slice(1), '1:1']

/** What people call the shape of a video: a row of points more or less makes no other one of it. */
export function shapeOf(width: number, height: number): string {
  const isNear = (ratio: string) => Math.abs(width / height / ratioValue(ratio) - 1) < 0.01
  const divisor = commonDivisor(width, height)
  return USUAL.find(isNear) ?? `${width / divisor}:${height / divisor}`
}

/** The frame of a video that was made: its own size, never a nominal one. */
export function mediaFrame({ width, height }: { width: number; height: number }): OutputFrame {
  const divisor = commonDivisor(width, height)
  return {
    known: true,
    width,
    height,
    ratio: `${width / divisor}:${height / divisor}`,
    profile: width === height ? 'square' : width > height ? 'landscape' : 'portrait',
    fit: 'contain',
    paddingMode: 'background',
  }
}

const commonDivisor = (a: number, b: number): number => (b ? commonDivisor(b, a % b) : a)

/** The frame that a presenter is put into: the wanted ratio inside the resolution's 16:9 size, its short side kept. */
export function deriveTalkFrame(wanted: {
  width: number
  height: number
  resolution: string
  aspectRatio?: string
}): OutputFrame {
  const source = wanted.width / wanted.height
  const ratio = !wanted.aspectRatio || wanted.aspectRatio === 'source' ? source : ratioValue(wanted.aspectRatio)
  const [long, short] = SIDES[wanted.resolution]!
  const stretch = Math.max(ratio, 1 / ratio)
  const side = Math.min(short, long / stretch)
  const [longer, shorter] = [even(side * stretch), even(side)]
  const frame = mediaFrame(ratio > 1 ? { width: longer, height: shorter } : { width: shorter, height: longer })
  return { ...frame, needsPadding: Math.abs(source - ratio) >= 0.002 }
}

const even = (side: number) => Math.round(side / 2) * 2 // video is encoded with half the colour points
