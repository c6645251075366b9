import type { ExecutionRoute } from '../tasks/task.ts'
import type { FaceDetection } from './catalog.ts'
import type { MediaInfo } from './media.ts'

// What the user brought into the library.

/** Characters in the name of a person or a voice. */
export const LONGEST_NAME = 40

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
  analysis?: PresenterAnalysis
  detection?: FaceDetection
  /** From every project: nobody is offered it any more, and it goes with the last thing that was made with it. */
  removed?: true
}

/** What a vision model saw of a presenter, or how far the question is. */
export interface PresenterAnalysis {
  status: 'running' | 'unknown' | 'succeeded'
  taskId?: string
  message?: string
  model?: string
  analyzedAt?: number // ms
  clothing?: string
  scene?: string
  suitableContent?: string[]
}

/** A picked video of a person, before anything is made of it. */
export interface PickedPresenter {
  width: number
  height: number
  duration: number
  /** A small copy as a data address, when the page can't show the video itself. */
  copy?: string
}

/** A presenter as the page sees it, with the addresses of its media. */
export interface CharacterView extends Omit<Character, 'video'> {
  fileName: string
  video: string
  poster: string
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
  copyId?: string // of a clip that the page can't play itself
  metadata?: Partial<MediaInfo> & { image?: boolean }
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
  billingPayload?: { assetUnits?: Record<string, number> } & Partial<ExecutionRoute>
}

/** A material as the page sees it; the poster's address is empty without one. */
export interface MaterialView extends Material {
  url: string
  poster: string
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

/** A voice made from the user's own recording, whose file has the voice's id. */
export interface UserVoice {
  id: string
  name: string
  owner?: string
  custom?: boolean
  duration: number
  avatarTaskId?: string // taken from the sound of a digital person's video
  avatarPadding?: 0 | 1
  avatarSaved?: boolean
  removed?: true // with the digital person; it goes with the last thing that speaks with it
}

/** A look at a presenter's video, charged by its seconds. */
export interface PresenterAnalysisInput {
  characterId: string
  assetUnits: Record<string, number>
  analysisVersion: 1
}

/** What its task keeps. */
export interface PresenterAnalysisRecord {
  analysisAttempt?: boolean // its question may have been sent
}
