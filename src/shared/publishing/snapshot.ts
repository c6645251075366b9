import type { Work } from '../page-state.ts'
import type {
  AccountCheckProgress,
  BilibiliCatalog,
  BilibiliChoice,
  GlobalPublishDefaults,
  PendingPlatformLogin,
  PlatformAccount,
} from './account.ts'
import type { DeliveryView } from './delivery.ts'
import type { GeneratedDraft, PublishDraft } from './draft.ts'
import type { NamedTrashRow, RenameReceipt } from './operations.ts'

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
  deliveries: DeliveryView[]
  generations?: GenerationView[]
}

/** How far somebody has read: of the records, and of the works of a project. Zero is the beginning. */
export interface PublishingMark {
  records: number
  works: number
}

/** Signed out, only the lists are there, and they are empty. */
export interface PublishingSnapshot {
  at?: PublishingMark
  /**
   * Of an answer to somebody who has read before: `publishQueue` holds the rows that are new, `publishing` is left out, and so
   * are works and the bin if they are as they were.
   */
  news?: { works: boolean }
  /** The finished works, as their store keeps them and with what the page has saved of them; twice the same. */
  tasks: Work[]
  works: Work[]
  publishing: PublishingRecords
  publishQueue: PublishingRecords
  platformAccounts: PlatformAccount[]
  platformLogins: PendingPlatformLogin[]
  workNameSync?: RenameReceipt[]
  platformAccountCheck?: AccountCheckProgress
  globalPublishDefaults?: GlobalPublishDefaults
  publishPlatformMetadata?: Record<string, unknown>
  publishDefaultsCatalog?: { fields: unknown; platforms: unknown }
  bilibiliPartitions?: BilibiliChoice[]
  bilibiliCreationStatements?: BilibiliChoice[]
  /** By the account's id. */
  bilibiliCatalogs?: Record<string, BilibiliCatalog>
  trash?: { works: NamedTrashRow[]; assets: []; sounds: [] }
}
