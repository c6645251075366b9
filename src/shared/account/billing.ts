/** Models that a machine can have: for language and pictures, for speaking, for hearing, and for moving lips. */
export type LocalModel = 'qwen' | 'tts' | 'asr' | 'talk'

interface Paid {
  /** In the user's records. */
  name: string
  /** Its part of the list of prices; what has none isn't listed. */
  group?: '文案与声音' | '形象与口播' | '素材与风格'
  /** What does it on a machine that can carry that; without one, the cloud always does. */
  model?: LocalModel
  /** Of a talking video in standard quality. */
  resolution?: string
  /** Priced by the account server's own services for digital people and for publishing, not as an operation. */
  chargedElsewhere?: true
}

const paid = {
  SCRIPT: { name: 'AI 文案创作', group: '文案与声音', model: 'qwen' },
  SPEECH: { name: '口播配音', group: '文案与声音', model: 'tts' },
  MUSIC: { name: '背景音乐生成', group: '文案与声音' },
  AVATAR_IMAGE: { name: '数字人形象图片', group: '形象与口播', chargedElsewhere: true },
  AVATAR_VIDEO: { name: '数字人形象视频', group: '形象与口播', chargedElsewhere: true },
  AVATAR_PROFILE: { name: '人物设定生成', model: 'qwen', chargedElsewhere: true },
  TALK_720: { name: '720p 数字人口播', group: '形象与口播', model: 'talk', resolution: '720p' },
  TALK_1080: { name: '1080p 数字人口播', group: '形象与口播', model: 'talk', resolution: '1080p' },
  TALK_2K: { name: '2K 数字人口播', group: '形象与口播', resolution: '2k' },
  TALK_4K: { name: '4K 数字人口播', group: '形象与口播', resolution: '4k' },
  ASR: { name: '字幕识别与时间对齐', group: '素材与风格', model: 'asr' },
  STORYBOARD: { name: '分镜规划', model: 'qwen' },
  MOTION: { name: '专属动效生成', group: '素材与风格', model: 'qwen' },
  IMAGE_UNDERSTAND: { name: '图片素材理解', group: '素材与风格', model: 'qwen' },
  VIDEO_UNDERSTAND: { name: '视频或人物形象理解', group: '素材与风格', model: 'qwen' },
  PUBLISH: { name: '云端创作', chargedElsewhere: true },
} satisfies Record<string, Paid>

/** What the account server charges an operation as. */
export type BillingCapability = keyof typeof paid

/** All that differs between them. Servers may name others. */
export const paidWork: Readonly<Record<BillingCapability, Paid>> = paid

export const billingCapabilities = Object.keys(paid) as BillingCapability[]

/** What a talking video in standard quality is charged as. */
export const talkCapability = (resolution: string): BillingCapability | undefined =>
  billingCapabilities.find(id => paidWork[id].resolution === resolution)
