// How a narration can sound: the one catalogue of emotions and rates, and what a draft's choice asks of the service.

export interface EmotionPreset {
  id: string
  name: string
  text: string // the description that the speech service gets
}

export const emotionPresets: readonly EmotionPreset[] = [
  { id: 'smart', name: '智能情绪', text: '' },
  { id: 'original', name: '跟随音色', text: '' },
  { id: 'natural', name: '自然表达', text: '自然、放松、亲切，有轻微的语气起伏，重点处适度强调，像面对面分享。' },
  { id: 'happy', name: '轻松愉快', text: '开心、轻快、带着微笑，语气有活力，真诚地分享好消息。' },
  { id: 'warm', name: '温柔关怀', text: '温柔、关怀、真诚，轻声安慰，语气柔和而有感情。' },
  { id: 'professional', name: '沉稳专业', text: '沉稳、清晰、自信，表达有抑扬顿挫，重点坚定，节奏从容。' },
  { id: 'story', name: '故事讲述', text: '娓娓道来，带着好奇与期待，讲述时有自然的停顿、转折和情绪变化。' },
  { id: 'sad', name: '伤感低落', text: '伤感、低落、带着遗憾，语气克制而真诚。' },
  { id: 'angry', name: '坚定愤怒', text: '愤怒、坚定，情绪有力量，强调关键表达。' },
  { id: 'surprised', name: '惊喜期待', text: '惊喜、期待，带一点兴奋和好奇，语调明亮、有起伏。' },
  { id: 'custom', name: '自定义情绪', text: '' },
]

/** The factor multiplies the speaking time: above 1 is slower. */
export const speechRatePresets = [
  { factor: 1.2, name: '较慢' },
  { factor: 1.1, name: '稍慢' },
  { factor: 1, name: '正常' },
  { factor: 0.9, name: '稍快' },
  { factor: 0.8, name: '较快' },
] as const

export interface SpeechDraft {
  emotionPreset?: string
  emotionText?: string
  emotionStrength?: number
  durationFactor?: number
}

export interface EmotionFields {
  emotionPolicy?: 'semantic'
  emotion?: string
  emotionStrength?: number
}

export function emotionFields(draft: SpeechDraft): EmotionFields {
  const preset = emotionPresets.find(({ id }) => id === (draft.emotionPreset ?? 'original'))
  if (!preset) throw new Error('请选择有效的配音情绪')
  if (preset.id === 'original') return {}
  if (preset.id === 'smart') return { emotionPolicy: 'semantic' }
  const emotion = preset.id === 'custom' ? (draft.emotionText ?? '').trim() : preset.text
  if (!emotion || !isEmotionText(emotion)) throw new Error('情绪描述须为 1–200 字，不能包含换行、| 或 =')
  const emotionStrength = draft.emotionStrength ?? 0.55
  if (!isShare(emotionStrength)) throw new Error('情绪强度须在 0–100% 之间')
  return { emotion, emotionStrength }
}

/** Was a narration spoken with exactly the emotion that the draft asks for now? */
export function emotionMatches(payload: EmotionFields, draft: SpeechDraft): boolean {
  const fields = emotionFields(draft)
  return (
    (payload.emotionPolicy ?? '') === (fields.emotionPolicy ?? '') &&
    (payload.emotion ?? '') === (fields.emotion ?? '') &&
    payload.emotionStrength === fields.emotionStrength
  )
}

export function speechRateFields({ durationFactor = 1 }: Pick<SpeechDraft, 'durationFactor'>): {
  durationFactor?: number
} {
  const hundredths = durationFactor * 100
  const valid = durationFactor >= 0.8 && durationFactor <= 1.2 && Math.abs(hundredths - Math.round(hundredths)) <= 1e-8
  if (typeof durationFactor !== 'number' || !valid) throw new Error('请选择有效的配音语速')
  return durationFactor === 1 ? {} : { durationFactor }
}

type Rate = Pick<SpeechDraft, 'durationFactor'>
export const speechRateMatches = (payload: Rate, draft: Rate): boolean =>
  (payload.durationFactor ?? 1) === (draft.durationFactor ?? 1)

/** Can a text travel as the service's description of an emotion? */
export const isEmotionText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 200 && !/[|=\r\n]/.test(value)

export const isShare = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1
