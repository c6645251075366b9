import { isOneOf } from './talk-format.ts'

// The two qualities of a talking-head video, and the formats of the high one.

export const talkQualities = ['standard', 'high'] as const
export const highTalkResolutions = ['768p', '2k'] as const
export const highTalkRatios = ['source', '9:16', '16:9', '3:4', '4:3', '1:1'] as const
export type TalkQuality = (typeof talkQualities)[number]
export type HighTalkResolution = (typeof highTalkResolutions)[number]
export type HighTalkRatio = (typeof highTalkRatios)[number]

export function normalizeTalkQuality(quality: string = 'standard'): TalkQuality {
  if (!isOneOf(talkQualities, quality)) throw new Error('请选择标准质量或高质量')
  return quality
}

export function validateHighTalkFormat(
  resolution?: string,
  aspectRatio: string = 'source',
): { resolution: HighTalkResolution; aspectRatio: HighTalkRatio } {
  if (!isOneOf(highTalkResolutions, resolution)) throw new Error('高质量口播请选择768P或2K')
  if (!isOneOf(highTalkRatios, aspectRatio)) throw new Error('请选择有效的视频比例')
  return { resolution, aspectRatio }
}
