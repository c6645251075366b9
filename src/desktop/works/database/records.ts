import type { MediaMetadata } from '../../../shared/library/media.ts'
import type { LibraryKind } from '../../../shared/publishing/operations.ts'

// Rows of the works store, as its tables hold them. Times are ISO texts, file times milliseconds with their fraction.

export interface ProjectRow {
  id: string
  name: string
  created_at: string
  updated_at: string
}

/** A file of the user's in a project. */
export interface AssetRow {
  id: string
  project_id: string
  path: string
  name: string
  size: number
  mtime: number
  kind: '视频' | '音频' | '图片'
  created_at: string
}

export type JobStatus =
  'queued' | 'running' | 'canceling' | 'waiting_balance' | 'success' | 'failed' | 'canceled' | 'interrupted'

/** A finished work, or a job that makes one. */
export interface Job {
  id: string
  project_id: string
  type: string
  status: JobStatus
  config: string // WorkConfig as JSON
  created_at: string
  progress: number
  phase: string | null
  error: string | null
  output_path: string | null
  started_at: string | null
  finished_at: string | null
  batch_id: string | null
  combination: string | null
}

/** What a work is made of; each kind of work adds its own. */
export interface WorkConfig {
  owner?: string
  /** An earlier version, which this one hides. */
  replacesWorkId?: string
  /** The name that the user took over from a written title. */
  workName?: string
  media?: Partial<MediaMetadata>
  ratio?: string
  resolution?: string
  /** The user's own file that the work was copied from. */
  imported?: { name: string; sha256: string; size: number; mtime: number; importedAt: string }
  ai?: { mode?: string; [field: string]: unknown }
  [field: string]: unknown
}

export interface TrashRow {
  kind: LibraryKind
  item_id: string
  project_id: string
  removed_at: string
}

/** A stored JSON text, or nothing when it is damaged. */
export function parsed<T = unknown>(text: string | null | undefined): T | undefined {
  try {
    return text ? (JSON.parse(text) as T) : undefined
  } catch {
    return undefined
  }
}

export const now = (): string => new Date().toISOString()
