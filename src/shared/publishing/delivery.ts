import type { CoverIds, DraftContent } from './draft.ts'
import type { PlatformId } from './platforms.ts'

// One work on its way to one platform account.

export type DeliveryStatus =
  | 'queued'
  | 'preparing'
  | 'uploading'
  | 'login_required'
  | 'review' // stopped before anything was sent
  | 'submitting' // on disk before the one request is sent
  | 'verification_required' // sent; the platform wants to see a person
  | 'unknown' // may have been sent: checked, never sent again by itself
  | 'published'
  | 'interrupted' // stopped before anything was sent; can go on
  | 'unsupported'
  | 'canceled'

export interface DeliveryBilling {
  version: 1
  mode: 'cloud' | 'local'
  unitPrice: number
  priceVersion: number
  contentHash: string
}

/** The place that a delivery holds among the two windows of its account. */
export interface PublishLease {
  owner: string
  platform: PlatformId
  accountId: string
  deliveryId: string
  slotId: 0 | 1
  epoch: number
  windowSession: string
  webContentsId: number | null
  platformUid?: string
}

/** Why an account has to wait, and until when. */
export interface AccountBarrier {
  owner: string
  platform: PlatformId
  accountId: string
  reason: 'rate_limited'
  windowSession: string
  blockedAt: number
  retryAt: number
  previousWindowSession?: string
}

export interface PublishAttempt extends PublishLease {
  attemptId: string
  uid: string
  startedAt: number
  phase: string
  source: VideoStamp | null
  draft: DraftContent | null
  updatedAt: number
}

/** Proof that something was sent; its route adds fields of its own. */
export interface PublishSubmission {
  attemptId: string
  uid: string
  startedAt: number
  [field: string]: unknown
}

/** Why a delivery stopped, for whoever has to find out: redacted, and short. What its user reads is its `message`. */
export interface Diagnostics {
  at: number
  /** What its page was told last: so far it had come. */
  step: string
  /** What failed, and what was behind that. */
  errors: string[]
  /** Where its page stood. */
  path: string
  /** What the page was asked, and what came back; the latest comes last. */
  page: string[]
}

/** The platform's word that the post is there. */
export interface PublishReceipt {
  objectId?: string
  uid?: string
  attemptId?: string
  confirmedAt?: number
  [field: string]: unknown
}

export interface VideoStamp {
  size: number
  mtime: number // milliseconds
}

export interface Delivery {
  id: string
  batchId: string
  owner: string
  repeatOf: string[]
  workId: string
  projectId: string
  projectName: string
  accountId: string
  accountName: string
  /** Who was logged in there when it was made, or first seen by their id: it is posted for nobody else. */
  platformUserId?: string
  platformName?: string
  /** The name of somebody else who was logged in when it was last to be posted. */
  refusedLogin?: string
  platform: PlatformId
  reviewBeforePublish: boolean
  draft: DraftContent
  source: VideoStamp
  status: DeliveryStatus
  message: string
  createdAt: number
  updatedAt: number
  billing?: DeliveryBilling
  billingMilestone?: 'published' | 'prepared_for_review'

  // cancelled by the user
  canceledAt?: number
  cancelPreviousStatus?: DeliveryStatus
  canceledAfterSubmission?: boolean
  cancellationNeedsReconcile?: boolean
  cancellationResult?: 'unconfirmed' | 'published' | 'not_published'
  cancellationResultResolvedAt?: number

  // confirmed by the user
  verification?: 'user' | ''
  verifiedAt?: number | null
  verificationInterrupted?: boolean
  explicitResumeRequested?: boolean

  // looked at before it is sent
  checkOnly?: boolean
  /** Nobody ordered a look: an earlier attempt came to nothing, and no second copy leaves without one. */
  reviewAfterAttempt?: boolean
  preparedForReview?: boolean
  reviewReason?: 'user' | 'topic' | 'platform' | 'error' | 'changed' | 'platform_settings' | 'native_prepare'
  reviewTransport?: 'native' | 'mounted-api'
  reviewSurfaceKind?: 'native' | 'mounted-api'
  reviewSurfaceSession?: string
  reviewSurfaceWorkId?: string
  reviewSurfaceAccountId?: string
  reviewSurfaceOwner?: string
  reviewDraftSnapshot?: string
  reviewPageToken?: string
  reviewApprovedSession?: string
  reviewApprovedPageToken?: string
  reviewApprovedBinding?: Record<string, unknown> | null
  reviewApprovedAt?: number
  platformReviewedSession?: string

  // under way
  publishLease?: PublishLease
  publishAttempt?: PublishAttempt
  publishAccountBarrier?: AccountBarrier | null
  /** What the user said never arrived. */
  publishAttemptHistory?: (PublishAttempt & { outcome: string; verifiedAt?: number | null })[]
  uploadSession?: string
  uploadWorkId?: string
  uploadBegunAt?: number
  derivedCoverIds?: Partial<CoverIds>
  checkCompletedAt?: number

  // waiting for the platform's word
  publicationConfirmation?: { phase: string; attemptId: string; startedAt: number }
  verificationKind?: 'sms' | 'security' | ''
  verificationRequestedAt?: number
  verificationCompletedAt?: number
  /** The window in which its user has pressed the platform's own button, if nothing else of it is open. */
  postedByHand?: string
  manualPublicationSubmission?: { token: string; startedAt: number }
  manualPublicationReceipt?: PublishReceipt
  /** Of a post that the form's own button has sent: what said that it is there, the page or the list of posts. */
  publishReceipt?: PublishReceipt

  /** Of the last run, unless it came to its end or to the user's look. */
  diagnostics?: Diagnostics

  /** Records of the publishers: which way it went, submissions, receipts, stages, media. `recordKeys` names them. */
  [record: string]: unknown
}

/** A delivery as the page sees it: without whose it is. */
export type DeliveryView = { [Field in keyof Delivery as Field extends 'owner' ? never : Field]: Delivery[Field] }
