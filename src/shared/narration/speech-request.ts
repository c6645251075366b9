import type { PlanningAttempt } from '../video/render-plan.ts'
import { isEmotionText, isShare, speechRateFields } from './speech-emotion.ts'
import type { TalkPlan } from './talk-cuts.ts'

/** Characters of a script, which is spoken in one go. */
export const LONGEST_SCRIPT = 2000

/** What a caller asks the narration for. */
export interface SpeechRequest {
  text: string
  voiceId?: string
  projectId?: string
  creationId?: string
  fresh?: boolean
  emotion?: string
  emotionStrength?: number
  emotionPolicy?: 'semantic' // an emotion for each segment, chosen by the model
  segmentation?: 'semantic-v1'
  segmentBudget?: 'high-talk-v1' // segments that a high-quality talk can be cut at
  pronunciationVersion?: 1
  durationFactor?: number
  retryAnalysis?: boolean // allows one more segmentation request after an unconfirmed one
  segmentOf?: string
  segmentIndex?: number
  alone?: true // spoken for itself: no creation is around it
  name?: string // what the user calls one that stands alone
}

/** The input that a speech task keeps. A default that is left out and one that is given are the same request. */
export interface SpeechInput extends Omit<SpeechRequest, 'fresh' | 'retryAnalysis' | 'name'> {
  start?: number // of a piece that is cut from another narration
  end?: number
}

const oneOf = (value: unknown, only: unknown) => value === undefined || value === only

const rules: [holds: (request: SpeechRequest) => boolean, otherwise: string][] = [
  [({ emotion = '' }) => isEmotionText(emotion), '配音情绪描述无效'],
  [({ emotionStrength }) => emotionStrength === undefined || isShare(emotionStrength), '配音情绪强度无效'],
  [({ pronunciationVersion }) => oneOf(pronunciationVersion, 1), '发音规则版本无效'],
  [({ emotionPolicy }) => oneOf(emotionPolicy, 'semantic'), '配音情绪模式无效'],
  [({ emotionPolicy, segmentation }) => !emotionPolicy || segmentation === 'semantic-v1', '智能情绪需要语义分段'],
  [({ segmentation }) => oneOf(segmentation, 'semantic-v1'), '配音分段模式无效'],
  [({ segmentBudget }) => oneOf(segmentBudget, 'high-talk-v1'), '配音分段预算无效'],
  [
    ({ segmentBudget, segmentOf, segmentation }) => !segmentBudget || !!segmentOf || !!segmentation,
    '高质量配音需要语义分段',
  ],
]

/** Checks a request and gives the task's input; `voiceKnown`: the voice id names a voice of this user. */
export function speechInput(request: SpeechRequest, voiceKnown: boolean): SpeechInput {
  const { text, voiceId, projectId, creationId, emotion, emotionStrength } = request
  if (typeof text !== 'string' || !text.trim() || text.length > LONGEST_SCRIPT || !voiceKnown)
    throw new Error(`请选择音色并填写 1–${LONGEST_SCRIPT} 字文案`)
  const broken = rules.find(([holds]) => !holds(request))
  if (broken) throw new Error(broken[1])
  const { segmentBudget, segmentation, pronunciationVersion, emotionPolicy, segmentOf, segmentIndex, alone } = request
  return {
    text: text.trim(),
    voiceId,
    ...speechRateFields(request),
    ...(segmentBudget && { segmentBudget }),
    ...(segmentation && { segmentation }),
    ...(pronunciationVersion && { pronunciationVersion }),
    ...(emotionPolicy && { emotionPolicy }),
    ...(segmentOf && { segmentOf, segmentIndex }),
    ...(emotion && { emotion }),
    ...(emotionStrength !== undefined && { emotionStrength }),
    projectId,
    ...(creationId && { creationId }),
    ...(alone && { alone }),
  }
}

/** A part of a narration that is spoken by a task of its own. The texts of all segments make up the script. */
export interface SpeechSegment {
  text: string
  emotion?: string
  emotionStrength?: number
  taskId?: string
}

/** What the task of a narration keeps. */
export interface SpeechRecord {
  name?: string
  segments?: SpeechSegment[]
  planningAttempt?: PlanningAttempt // the question for its segments
  /** Where a high-quality talk of it would be cut, as long as the sound stays the same. */
  highQualityPlanCache?: { version: string; audioHash: string; plan: TalkPlan }
}
