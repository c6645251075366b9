import type { MediaInfo } from './media.ts'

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
  title?: string
  fileName?: string
  videoId: string
  posterId?: string
  sourceHash?: string
  analysisStatus?: 'pending' | 'running' | 'success' | 'failed'
  description?: string
  segments?: unknown[]
  billingId?: string
  billingOwner?: string
  category?: string
}

/** A voice made from the user's own recording. */
export interface UserVoice {
  id: string
  name: string
  owner?: string
  referencePath: string
  duration: number
}
