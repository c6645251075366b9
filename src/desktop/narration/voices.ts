import type { Engine } from '../tasks/engine.ts'

/** A voice of the shipped catalogue, or one made from the user's own recording. */
export interface Voice {
  id: string
  name: string
  emotion?: string
  referenceFile?: string
  referenceSha256?: string
  previewFile?: string
  previewSha256?: string
  referencePath?: string
}
