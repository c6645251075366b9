/** A piece of instrumental music for a project. */
export interface MusicInput {
  name: string
  prompt: string
  duration: number // seconds
}

/** What its task keeps. */
export interface MusicRecord {
  assetId?: string // the material that it became
}
