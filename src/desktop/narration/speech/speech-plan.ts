import { isEmotionText, isShare } from '../../../shared/narration/speech-emotion.ts'
import type { SpeechInput, SpeechSegment } from '../../../shared/narration/speech-request.ts'
import { divide, saidParts, sentences } from './breaks.ts'
import * as budget from './semantic-speech-budget.ts'

// A long script is spoken in segments that each carry their own emotion. A language model groups the script's units;
// here its answer is checked, and the rules stand that group them without a model.

/** What the model answers: the last unit of each segment and how it is to be spoken. */
export interface SpeechPlanReply {
  segments?: { end?: number; emotion?: unknown; strength?: unknown }[]
}

/** The units that the model may group. */
export const plannedUnits = (payload: SpeechInput): string[] =>
  payload.segmentBudget ? localSegments(payload).map(({ text }) => text) : saidParts(sentences(payload.text))

export function validatePlan(reply: SpeechPlanReply, units: string[], payload: SpeechInput): SpeechSegment[] {
  const entries = reply.segments
  if (!Array.isArray(entries) || entries.length < 1 || entries.length > 128) throw new Error('配音分段方案无效')
  let start = 0
  const segments = entries.map(entry => {
    const end = entry?.end
    if (!Number.isInteger(end) || end! < start || end! >= units.length) throw new Error('配音分段顺序无效')
    const text = units.slice(start, end! + 1).join('')
    start = end! + 1
    return { text, ...expression(entry, payload) }
  })
  if (start !== units.length || budget.joined(segments) !== payload.text) throw new Error('配音分段未完整保留文案')
  if (payload.segmentBudget) return budget.apply(segments, payload)
  return segments.flatMap(segment => divided(segment.text).map(text => ({ ...segment, text })))
}

function expression(
  entry: { emotion?: unknown; strength?: unknown },
  payload: SpeechInput,
): Pick<SpeechSegment, 'emotion' | 'emotionStrength'> {
  const semantic = payload.emotionPolicy === 'semantic'
  const emotion = semantic ? entry.emotion : (payload.emotion ?? '')
  const emotionStrength = payload.emotionStrength ?? entry.strength
  if (!isEmotionText(emotion) || (semantic && !emotion.trim()) || !isShare(emotionStrength))
    throw new Error('配音分段情绪无效')
  return emotion.trim() ? { emotion: emotion.trim(), emotionStrength } : {}
}

/** Segments by fixed rules, for a machine that speaks by itself. */
export function localSegments(payload: SpeechInput): SpeechSegment[] {
  if (payload.segmentBudget) return budget.apply([{ text: payload.text }], payload)
  return divided(payload.text).map(text => ({ text }))
}

/** Short enough for a voice to keep one manner, in code points. */
const divided = (text: string): string[] => divide(text, part => [...part].length, { usual: 70, most: 80 })
