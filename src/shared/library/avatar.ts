import type { PersonProfile } from './avatar-profile.ts'
import type { FaceDetection } from './catalog.ts'

// Digital people: a picture of somebody who does not exist, then a short video of them speaking.

export const avatarRatios = ['9:16', '3:4', '1:1', '4:3', '16:9'] as const

/** The input of a picture. `person` and `configVersion` come together. */
export interface AvatarImageInput {
  projectId: string
  name: string
  description: string
  ratio: string
  referenceId: string
  priceVersion: number
  person?: PersonProfile
  configVersion?: number
}

/** The input of a video, made from a picture task or from a picture of the user's own. */
export interface AvatarVideoInput {
  projectId: string
  name: string
  imageTaskId: string
  duration: number // seconds
  priceVersion: number
  // Not known to tasks of earlier versions.
  mode?: 'IMAGE'
  referenceId?: string
  resolution?: '768P' | '2K'
  ratio?: string
  narration?: string
  handMotion?: 'LOW' | 'MEDIUM' | 'HIGH'
  configVersion?: number
}

/** The input of a suggested person. */
export interface AvatarProfileInput {
  projectId: string
  priceVersion: number
  configVersion: number
}

/** Whether a finished video has given its voice to the user's own voices. */
export interface VoiceExtraction {
  status: 'extracting' | 'succeeded' | 'failed'
  message?: string
}

/** Keeps a finished video as a presenter. */
export interface AvatarSaveRequest {
  taskId: string
  name: string
  detection?: FaceDetection
  voiceId?: string
}

/** A picture that a digital person is to look like. */
export interface AvatarReferenceView {
  id: string
  url: string
  width: number
  height: number
  ratio: string
}

/** What a task of digital people keeps. */
export interface AvatarRecord {
  submitAcknowledged?: boolean // the service has said that it holds the task
  untoldSince?: number // it has finished, and hasn't said what it made
  cloud_submitted_at_ms?: number
  cloud_completed_at_ms?: number
}

export interface AvatarVideoRecord extends AvatarRecord {
  voiceExtraction?: VoiceExtraction
  voiceId?: string // the own voice that was taken from the video
  savedCharacterId?: string // the presenter that the video became
}

export interface AvatarProfileRecord extends AvatarRecord {
  person?: PersonProfile // that was suggested
  profileRequest?: object // the question, where this machine's own model answers it
  name?: string
}
