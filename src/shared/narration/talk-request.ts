import type { Head } from '../face/head.ts'
import type { TalkRange } from './talk-cuts.ts'
import { type TalkRatio, type TalkResolution, validateTalkFormat } from './talk-format.ts'
import type { HighTalkRatio, HighTalkResolution, TalkQuality } from './talk-quality-plan.ts'

/** What a caller asks the talking-head video for. */
export interface TalkRequest {
  characterId: string
  speechId: string
  projectId?: string
  creationId?: string
  resolution?: string
  aspectRatio?: string
  quality?: string
  fresh?: boolean
  /** Of a part of a long talk: where the presenter's movement has got to, in frames. */
  segmentOf?: string
  segmentIndex?: number
  referenceStartFrame?: number
  /** Of high quality: the cost that the user confirmed. */
  priceVersion?: number
  configVersion?: number
  planFingerprint?: string
}

/** The input that a talk task keeps. */
export interface TalkInput extends Omit<TalkRequest, 'fresh'> {
  quality?: TalkQuality
  resolution?: TalkResolution | HighTalkResolution
  aspectRatio?: TalkRatio | HighTalkRatio
}

/** The task's input for a talk of standard quality. Without a resolution the service chooses the size. */
export function talkInput(request: TalkRequest): TalkInput {
  const { characterId, speechId, projectId, creationId, segmentOf, segmentIndex, referenceStartFrame } = request
  const { resolution, aspectRatio } = validateTalkFormat(request.resolution, request.aspectRatio)
  if (referenceStartFrame !== undefined) {
    const valid = segmentOf && Number.isSafeInteger(referenceStartFrame) && referenceStartFrame >= 0
    if (!valid) throw new Error('人物动作时间点无效')
  }
  if (!resolution && aspectRatio !== 'source') throw new Error('请选择视频清晰度')
  return {
    characterId,
    speechId,
    projectId,
    ...(segmentOf && { segmentOf, segmentIndex }),
    ...(referenceStartFrame !== undefined && { referenceStartFrame }),
    ...(creationId && { creationId }),
    ...(resolution && { resolution, aspectRatio }),
  }
}

/** What the task of a talking video keeps. */
export interface TalkRecord {
  talkSegments?: TalkRange[]
  sourceSeconds?: number // of the narration, by which it is charged
  referenceCycleVersion?: 1 // the presenter's movement goes on from part to part
  segmentIndex?: number
  segmentCount?: number
  previewScriptIds?: string[] // files that its live previews load
  presenterHead?: Head | null // where its video has the presenter's; null: it can't be made out
  replacedBy?: string
  cancelledBeforeSubmission?: boolean
}
