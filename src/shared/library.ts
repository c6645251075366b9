import type { MediaInfo } from './media.ts'
import type { Billing, BillingContext, ExecutionRoute, LocalBilling } from './task.ts'

// What the user brought into the library.

/** A presenter: a short video of a person facing the camera. */
export interface Character extends MediaInfo {
  id: string
  name: string
  fileName?: string
  videoId: string
  posterId: string
  posterVersion: number
  voiceId: string
  projectId?: string
  avatarTaskId?: string
  description?: string
  analysis?: { taskId?: string; status: string }
  detection?: unknown
}

/** An imported picture, video or piece of music of a project. */
export interface Material extends Partial<MediaInfo> {
  id: string
  projectId: string
  kind: '图片' | '视频' | '音频'
  name?: string
  title?: string
  state?: '可用'
  videoId: string
  posterId?: string
  metadata?: MediaInfo & { image?: boolean }
  fileBytes?: number
  sourceHash?: string
  category?: string

  analysisStatus?: 'pending' | 'running' | 'success' | 'failed'
  analysisError?: string
  description?: string
  tags?: string[]
  analysis?: MaterialAnalysis
  billingOwner?: string
  billingId?: string
  billingPayload?: MaterialBilling['payload']
}

/** What a vision model saw in a material. */
export interface MaterialAnalysis {
  description: string
  segments: { start: number; end: number; description: string }[]
  suggestedUses: string[]
  subjectPosition: string
  textSafeArea: string
  sampledFrames?: number
  frameTimes?: number[]
  model?: string
}

/** Analyses that are charged together: one unit a picture, one a second of video. */
export interface MaterialBilling {
  id: string
  operation: 'image' | 'video'
  payload: { assetUnits: Record<string, number> } & ExecutionRoute
  billingOwner?: string
  billing?: Billing
  billingContext?: BillingContext
  localBilling?: LocalBilling
  localPartial?: boolean
}

/** A voice made from the user's own recording. */
export interface UserVoice {
  id: string
  name: string
  owner?: string
  referencePath: string
  duration: number
}
