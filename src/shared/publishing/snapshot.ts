import type { AccountCheckProgress, GlobalPublishDefaults, PendingPlatformLogin, PlatformAccount } from './account.ts'
import type { Delivery } from './delivery.ts'
import type { GeneratedDraft, PublishDraft } from './draft.ts'
import type { RenameReceipt, TrashRow } from './operations.ts'

// Everything that the publishing screens read of one project, in one answer.

export interface GenerationView {
  requestId: string
  workId: string
  status: string
  projectId?: string
  message?: string
  result?: GeneratedDraft
  acknowledged?: boolean
  [field: string]: unknown
}

export interface PublishingRecords {
  drafts: Omit<PublishDraft, 'owner'>[]
  deliveries: Omit<Delivery, 'owner'>[]
  generations?: GenerationView[]
}

/** A finished work as its store keeps it, with the project named as the page knows it. */
export interface WorkRow {
  id: string
  project_id: string
  type: string
  status: string
  config: string // JSON
  progress: number
  phase: string
  output_path: string
  outputBytes: number | null
  created_at: string
  finished_at: string | null
  [column: string]: unknown
}

/** Signed out, only the lists are there, and they are empty. */
export interface PublishingSnapshot {
  tasks: WorkRow[]
  works: WorkRow[]
  publishing: PublishingRecords
  publishQueue: PublishingRecords
  platformAccounts: PlatformAccount[]
  platformLogins: PendingPlatformLogin[]
  workNameSync?: RenameReceipt[]
  platformAccountCheck?: AccountCheckProgress
  globalPublishDefaults?: GlobalPublishDefaults
  publishPlatformMetadata?: Record<string, unknown>
  publishDefaultsCatalog?: { fields: unknown; platforms: unknown }
  bilibiliPartitions?: unknown
  bilibiliCreationStatements?: unknown
  bilibiliCatalogs?: unknown
  trash?: { works: TrashRow[]; assets: []; sounds: [] }
}
