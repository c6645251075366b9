import type { TalkRatio, TalkResolution } from './talk-format.ts'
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
  /** Set for the parts of a long talk: where the presenter's movement has got to, in frames. */
  segmentOf?: string
  segmentIndex?: number
  referenceStartFrame?: number
  /** The cost that the user confirmed for high quality. */
  priceVersion?: number
  configVersion?: number
  planFingerprint?: string
}

/** The input that a talk task keeps. */
export interface TalkInput {
  characterId: string
  speechId: string
  projectId?: string
  creationId?: string
  quality?: TalkQuality
  resolution?: TalkResolution | HighTalkResolution
  aspectRatio?: TalkRatio | HighTalkRatio
  segmentOf?: string
  segmentIndex?: number
  referenceStartFrame?: number
  priceVersion?: number
  configVersion?: number
  planFingerprint?: string
}
