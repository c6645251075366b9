/*
 * Builds the fixed table of what each capability costs in credits, and the shorter account summary
 * that goes with it. Both are made once, when the module loads, and the summary takes its music
 * price out of the table.
 */
import type { AccountSummary } from '../../../src/shared/account/account.ts'
import type { BillingCapability } from '../../../src/shared/account/billing.ts'
import type { PriceRule } from '../../../src/shared/account/pricing.ts'

const VERSION = 3

/**
 * A price reads as credits per quantity of a unit: SPEECH costs 1 credit for 10 characters. A
 * price of 0, as for STORYBOARD, is what sets included.
 */
const price = (
  capability: BillingCapability,
  name: string,
  credits: number,
  quantity: number,
  unit: PriceRule['unit'],
  rounding_step = 1,
): PriceRule => ({
  capability,
  name,
  credits,
  quantity,
  unit,
  rounding_step,
  version: VERSION,
  configured: true,
  included: credits === 0,
})

export const PRICES = {
  version: VERSION,
  rules: [
    price('SCRIPT', 'AI 文案创作', 5, 1, 'CALL'),
    price('SPEECH', '配音', 1, 10, 'CHARACTER'),
    price('TALK_720', '720p 口播视频', 1, 1, 'SECOND'),
    price('TALK_1080', '1080p 口播视频', 2, 1, 'SECOND'),
    price('TALK_2K', '2K 口播视频', 3, 1, 'SECOND'),
    price('TALK_4K', '4K 口播视频', 5, 1, 'SECOND'),
    price('ASR', '字幕对齐', 1, 10, 'SECOND'),
    price('STORYBOARD', '画面编排', 0, 1, 'CALL'),
    price('MOTION', '动态图形', 1, 2, 'SECOND'),
    price('IMAGE_UNDERSTAND', '图片理解', 1, 1, 'IMAGE'),
    price('VIDEO_UNDERSTAND', '视频理解', 1, 10, 'SECOND'),
    price('MUSIC', '音乐生成', 1, 3, 'SECOND'),
    price('AVATAR_IMAGE', '形象图片', 10, 1, 'IMAGE'),
    price('AVATAR_VIDEO', '形象视频', 6, 1, 'SECOND'),
    price('AVATAR_PROFILE', '人物方案', 5, 1, 'CALL'),
  ],
}

/**
 * The 768P figure equals the 6 credits of AVATAR_VIDEO but is written out here, so a change there
 * has to be repeated.
 */
export const SUMMARY: AccountSummary = {
  avatar_video_prices: [
    { resolution: '768P', credits: 6 },
    { resolution: '2K', credits: 12 },
  ],
  music_pricing: PRICES.rules.find(rule => rule.capability === 'MUSIC'),
  music_available: true,
}
