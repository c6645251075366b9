import type {
  AccountCheckProgress,
  AccountPublishDefaults,
  BilibiliCatalog,
  BilibiliChoice,
  GlobalPublishDefaults,
  PlatformAccount,
} from './account.ts'
import type { Delivery, DeliveryStatus } from './delivery.ts'
import type { CoverAspect, DraftContent, GeneratedDraft, PublishDraft } from './draft.ts'
import type { PlatformId } from './platforms.ts'

// What the page can ask of publishing by name. Both sides are typed from this one table.

export type LibraryKind = 'asset' | 'work'

export interface PublishOptions {
  reviewBeforePublish?: boolean
  checkOnly?: boolean
  [option: string]: unknown
}

export interface BatchEntry {
  workId: string
  draft: DraftContent
}

export interface NamedTrashRow {
  kind: LibraryKind
  item_id: string
  project_id: string
  removed_at: string
  name: string
}

export interface LibraryReference {
  name: string
  projectId: string
}

/** Another item of the library with the same file. */
export interface SharedFile extends LibraryReference {
  kind: LibraryKind
  id: string
  projectName: string
  archived: boolean
}

/** What came of the user's own videos; names are file names. */
export interface ImportedWorks {
  imported: ImportedWork[]
  skipped: { name: string; reason: string; code: 'duplicate' | 'invalid' }[]
  /** Why the rest was not taken. */
  admissionError?: { code?: string; message: string; balance?: number; required?: number }
}

export interface ImportedWork {
  id: string
  name: string
  ratio: string
  resolution: string
  duration: number // seconds
  width: number
  height: number
  codec: string
  audio: boolean
  audioCodec: string
  video: true
}

export interface PublishPreviewFrame {
  id: string
  available: boolean
  image?: string // an address
  expanded?: boolean
  muted?: boolean
  status?: DeliveryStatus
}

/** What a late look at the platform found. */
export interface LateCheckResult {
  published: boolean
  reason?: string
  [field: string]: unknown
}

/** A rectangle in fractions of a picture. */
export interface CropArea {
  x: number
  y: number
  width: number
  height: number
}

export interface RenameReceipt {
  operationId?: string
  status: string
  message?: string
  [field: string]: unknown
}

export interface BilibiliCatalogs {
  partitions: BilibiliChoice[]
  statements: BilibiliChoice[]
  catalogs?: Record<string, BilibiliCatalog>
}

export interface PublishingOperations {
  importWorks(projectId: string): ImportedWorks | null
  addPlatformAccount(platform: PlatformId): true
  savePlatformAccount(account: { id: string; alias: string }): PlatformAccount
  saveGlobalPublishDefaults(platform: PlatformId, settings: AccountPublishDefaults): GlobalPublishDefaults
  syncGlobalPublishDefaults(accountIds: string[]): { count: number; accounts: PlatformAccount[] }
  savePlatformPublishDefaults(accountId: string, settings: AccountPublishDefaults): PlatformAccount
  checkAllPlatformAccounts(): AccountCheckProgress
  fillPlatformCredentials(accountId: string): true
  checkPlatformAccount(accountId: string): true
  openPlatformBackend(accountId: string): true
  loginPlatform(accountId: string): true
  removePlatformAccount(accountId: string): true
  savePublishDraft(workId: string, draft: DraftContent): PublishDraft
  choosePublishCover(workId: string, aspect?: CoverAspect): string | null
  capturePublishCover(workId: string, seconds: number, aspect?: CoverAspect): string
  importDroppedPublishCover(workId: string, picture: { bytes: Uint8Array }): string
  cropPublishCover(workId: string, coverId: string, aspect: CoverAspect, area: CropArea): string
  discardPublishCover(workId: string, coverId: string): { removed: boolean }
  syncWorkName(workId: string, rename: object): RenameReceipt
  retryWorkNameSync(operationId: string): RenameReceipt
  generatePublishDraft(
    workId: string,
    requestId?: string | null,
    options?: { overwriteManual?: boolean },
  ): GeneratedDraft
  publishWork(workId: string, draft: DraftContent, options?: PublishOptions): string[]
  publishBatch(entries: BatchEntry[], options?: PublishOptions): string[]
  cancelPublish(deliveryId: string): true
  cancelAllPublishes(projectId: string): { canceled: number; confirming: number }
  publishPreview(deliveryId: string): PublishPreviewFrame
  expandPublish(deliveryId: string): true
  collapsePublish(deliveryId: string): true
  togglePublishSound(deliveryId: string): { muted: boolean }
  approvePublish(deliveryId: string, approval?: object): true
  resumePublish(deliveryId: string): true
  /** Answers how many go on. */
  resumePublishes(deliveryIds: string[]): number
  reconcilePublish(deliveryId: string, published: boolean): Delivery
  refreshBilibiliPartitions(accountId?: string): BilibiliCatalogs
  checkPublish(deliveryId: string): LateCheckResult
  revealOutput(workId: string): true
  previewArchiveLibrary(
    projectId: string,
    kind: LibraryKind,
    ids: string[],
  ): { token: string; references: LibraryReference[] }
  archiveLibrary(projectId: string, kind: LibraryKind, ids: string[], token: string): number
  libraryTrash(projectId: string): NamedTrashRow[]
  restoreLibrary(
    projectId: string,
    kind: LibraryKind,
    id: string,
  ): { restoredReferences: number; skippedReferences: number }
  previewPurgeLibrary(
    projectId: string,
    kind: LibraryKind,
    id: string,
  ): { referenceOnly: boolean; references: SharedFile[] }
  purgeLibrary(
    projectId: string,
    kind: LibraryKind,
    id: string,
    confirmed?: boolean,
  ): { deleted: boolean; fileRemoved: boolean; referenceOnly: boolean }
}

export type PublishingOperation = keyof PublishingOperations

/** The table as the back end answers it. */
export type PublishingHandlers = {
  [Name in PublishingOperation]: (
    ...args: Parameters<PublishingOperations[Name]>
  ) => ReturnType<PublishingOperations[Name]> | Promise<ReturnType<PublishingOperations[Name]>>
}
