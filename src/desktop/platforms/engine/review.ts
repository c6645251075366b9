import { createHash } from 'node:crypto'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { isPagePrepared, usesApi } from '../../../shared/publishing/prepared-page.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import { noCoverSaved } from './cover-check.ts'
import { hasSentPublication, sentByServices, serviceValues } from './evidence.ts'

// Does a delivery stop for the user before it is sent, on which page does the user look at it, and what has been
// approved? Pure: what changes is answered as values, which the caller writes.

/** Its page shows the filled form, whichever way the post goes out. */
const isMounted = (platform: PlatformId): boolean => platformMetadata[platform].looksAt === 'filled-page'

interface ReviewBinding {
  owner: string
  accountId: string
  workId: string
  surfaceSession: string
  draftSnapshot: string
  pageToken: string
}

export interface Approval {
  confirm: true
  /** The user has also looked at cover, topics and settings on the platform's page. */
  platformReviewed: boolean
  reviewPageToken?: string
  reviewDraftSnapshot?: string
}

/** The publish options as the page sends them. */
export function checkedPublishOptions(options: unknown = {}): { reviewBeforePublish: boolean } {
  const record = options !== null && typeof options === 'object' && !Array.isArray(options) ? options : undefined
  const { reviewBeforePublish = false, ...others } = (record ?? { none: true }) as Record<string, unknown>
  if (Object.keys(others).length || typeof reviewBeforePublish !== 'boolean') throw new Error('发布方式无效')
  return { reviewBeforePublish }
}

/** There may be a post already, so the next one waits for the user's look. One that nobody ordered costs nothing. */
export const lookFirst = ({ reviewBeforePublish }: Delivery): Partial<Delivery> => ({
  reviewBeforePublish: true,
  ...(!reviewBeforePublish && { reviewAfterAttempt: true }),
  preparedForReview: false,
  reviewApprovedSession: '',
  reviewApprovedPageToken: '',
  reviewApprovedBinding: null,
})

/** What a delivery becomes whose time is too near or has gone by; nothing while there is time. */
export function tooLate({ platform, draft }: Delivery): Partial<Delivery> | undefined {
  if (!schedule.issues(platform, draft.settings.scheduleAt).length) return
  const message = `定时发布的时间已过，或离现在太近，${platformMetadata[platform].name}不再接受。这条任务的时间不能再改，请取消后重新发布`
  return { status: 'review', reviewReason: 'error', message }
}

/** What the user approves: another account, text, file or derived cover is another content. */
export function reviewDraftSnapshot(delivery: Delivery): string {
  const { owner = '', accountId = '', workId = '', draft = null, source = null, derivedCoverIds } = delivery
  const content = { owner, accountId, workId, draft, source, ...('derivedCoverIds' in delivery && { derivedCoverIds }) }
  return createHash('sha256').update(JSON.stringify(content)).digest('hex')
}

export const wantsPublishReview = (delivery: Delivery): boolean =>
  delivery.checkOnly === true ||
  delivery.reviewBeforePublish === true ||
  (delivery.status === 'review' && delivery.reviewReason === 'user')

/** The user looks at the platform's full form, so that form has to be filled. */
export const requiresNativeReview = (delivery: Delivery): boolean =>
  !isMounted(delivery.platform) && (wantsPublishReview(delivery) || delivery.reviewTransport === 'native')

/** An attempt that was sent is followed up on the way it went. */
export const canUseApiPublication = (delivery: Delivery): boolean =>
  isMounted(delivery.platform) || !requiresNativeReview(delivery) || sentByServices(delivery)

/** Asked right before each send. */
export function needsPublishReview(delivery: Delivery): boolean {
  if (delivery.checkOnly) return true
  if (!delivery.reviewBeforePublish) return false
  const { reviewApprovedSession, uploadSession, reviewDraftSnapshot: looked } = delivery
  return (
    !reviewApprovedSession ||
    reviewApprovedSession !== uploadSession ||
    (!!looked && looked !== reviewDraftSnapshot(delivery)) ||
    (isMounted(delivery.platform) && usesApi(delivery) && !approvedApiBindingMatches(delivery))
  )
}

/** The user has confirmed the page as they saw it: nobody but them changes anything there any more. */
export const isPageConfirmed = (delivery: Delivery): boolean =>
  delivery.reviewBeforePublish && !needsPublishReview(delivery)

/** They have also looked at the platform's page, so what stands there is right, whatever the draft says. */
export const isRightAsItStands = (delivery: Delivery): boolean =>
  isPageConfirmed(delivery) && delivery.platformReviewedSession === delivery.uploadSession

/** A page prepared by an earlier run can't be approved any more; the wish to look at it stays. */
export function invalidatePublishReview(delivery: Delivery): Partial<Delivery> | undefined {
  if (delivery.status === 'canceled' || hasSentPublication(delivery)) return
  return { preparedForReview: false, reviewSurfaceSession: '', reviewBeforePublish: wishesReview(delivery) }
}

const wishesReview = ({ reviewBeforePublish, status, reviewReason }: Delivery): boolean =>
  reviewBeforePublish === true || (status === 'review' && reviewReason === 'user')

/** What a delivery becomes that goes through the platform's form from here on; nothing when it does already. */
export function prepareNativeReview(delivery: Delivery): Partial<Delivery> | undefined {
  const fromApi = usesApi(delivery)
  if (!wantsPublishReview(delivery) && delivery.reviewTransport !== 'native' && !fromApi) return
  if (hasSentPublication(delivery)) throw new Error('请先核对该发布结果，不能切换发布方式或重复发送')
  const native = {
    reviewTransport: 'native' as const,
    reviewBeforePublish: delivery.reviewBeforePublish === true || delivery.reviewReason === 'user',
    preparedForReview: false,
    reviewSurfaceSession: '',
  }
  if (!fromApi) return native
  return {
    ...native,
    ...(delivery.status === 'interrupted' && { status: 'queued' }),
    ...serviceValues(delivery.platform, { mode: 'dom', media: null, stage: '' }),
    uploadSession: undefined,
    uploadWorkId: undefined,
    reviewApprovedSession: '',
    reviewApprovedPageToken: '',
    platformReviewedSession: '',
    reviewSurfaceWorkId: '',
    reviewSurfaceAccountId: '',
    reviewSurfaceKind: undefined,
    reviewPageToken: '',
    ...noCoverSaved(delivery.platform),
    message: '正在准备完整发布页面，请完成后检查',
  }
}

/** Goes with the status "review" once the platform's form stands as it would be sent. */
export const nativeReviewReady = (delivery: Delivery): Partial<Delivery> => ({
  preparedForReview: true,
  reviewReason: 'user',
  reviewTransport: 'native',
  reviewSurfaceKind: 'native',
  reviewDraftSnapshot: reviewDraftSnapshot(delivery),
  reviewPageToken: '',
  reviewSurfaceSession: delivery.uploadSession ?? '',
  reviewSurfaceWorkId: delivery.workId,
  reviewSurfaceAccountId: delivery.accountId,
  reviewSurfaceOwner: delivery.owner ?? '',
})

/** The same for a form that the page's own services filled; the token stands for exactly that form. */
export function mountedApiReviewReady(delivery: Delivery, token: string): Partial<Delivery> {
  if (!isMounted(delivery.platform) || typeof token !== 'string' || token.length < 8 || token.length > 128)
    throw new Error('发布页面检查凭证无效，请重新准备')
  const surface = { reviewTransport: 'mounted-api', reviewSurfaceKind: 'mounted-api' } as const
  return { ...nativeReviewReady(delivery), ...surface, reviewPageToken: token }
}

/** Stands the page as it was prepared, whichever way it was filled, and does the delivery still say the same? */
export const isNativeReviewPrepared = (delivery: Delivery): boolean =>
  isPagePrepared(delivery) &&
  delivery.reviewSurfaceOwner === (delivery.owner ?? '') &&
  delivery.reviewDraftSnapshot === reviewDraftSnapshot(delivery)

export function approvedApiBindingMatches(delivery: Delivery): boolean {
  const binding = delivery.reviewApprovedBinding as ReviewBinding | null | undefined
  if (!binding) return false
  const { owner = '', accountId, workId } = delivery
  return (
    same(binding.owner, owner, delivery.reviewSurfaceOwner) &&
    same(binding.accountId, accountId, delivery.reviewSurfaceAccountId) &&
    same(binding.workId, workId, delivery.reviewSurfaceWorkId) &&
    same(binding.surfaceSession, delivery.uploadSession, delivery.reviewApprovedSession) &&
    same(binding.pageToken, delivery.reviewPageToken, delivery.reviewApprovedPageToken) &&
    binding.draftSnapshot === reviewDraftSnapshot(delivery)
  )
}

const same = (first: unknown, ...others: unknown[]) => others.every(other => other === first)

/** The token with which an approved form may be sent from this window; empty when it has to be approved anew. */
export function approvedApiReviewToken(delivery: Delivery, session: string): string {
  const { reviewApprovedPageToken: token = '', reviewApprovedSession, uploadSession, uploadWorkId, workId } = delivery
  const here = same(session, reviewApprovedSession, uploadSession) && uploadWorkId === workId
  const approved = usesApi(delivery) && isMounted(delivery.platform) && approvedApiBindingMatches(delivery)
  return here && approved && token.length >= 8 ? token : ''
}

/** What the user's word changes: it holds for this window, this content and this form only. */
export function approvePublishReview(delivery: Delivery, approval: Partial<Approval> | undefined): Partial<Delivery> {
  if (delivery.status !== 'review' || hasSentPublication(delivery) || !isNativeReviewPrepared(delivery))
    throw new Error('发布页面尚未完成准备，请先继续准备并检查')
  if (approval?.confirm !== true || typeof approval.platformReviewed !== 'boolean')
    throw new Error('请确认本次发布内容')
  const onMounted = delivery.reviewSurfaceKind === 'mounted-api'
  const { uploadSession: session = '', reviewPageToken = '', reviewDraftSnapshot: snapshot = '' } = delivery
  const stale =
    (onMounted && approval.reviewPageToken !== reviewPageToken) ||
    (approval.reviewDraftSnapshot !== undefined && approval.reviewDraftSnapshot !== snapshot)
  if (stale) throw new Error('发布检查画面已更新，请重新检查后确认')
  const { owner = '', accountId, workId } = delivery
  const binding: ReviewBinding = {
    owner,
    accountId,
    workId,
    surfaceSession: session,
    draftSnapshot: snapshot,
    pageToken: reviewPageToken,
  }
  return {
    checkOnly: false,
    reviewBeforePublish: delivery.reviewBeforePublish === true || delivery.checkOnly === true,
    reviewTransport: onMounted ? 'mounted-api' : 'native',
    reviewApprovedPageToken: onMounted ? reviewPageToken : '',
    reviewApprovedSession: session,
    reviewApprovedBinding: onMounted ? { ...binding } : null,
    reviewApprovedAt: Date.now(),
    platformReviewedSession: approval.platformReviewed ? session : '',
  }
}

/** A page with a post in it, as it compares with the draft. */
export interface FilledPage {
  content: boolean
  media: boolean
  publishReady: boolean
  login: boolean
  verificationRequired: boolean
  remoteError: unknown
  blockingDialog?: boolean
}

/** What a filled page still lacks before it can be sent, and whether waiting is of no use. */
export function reviewReadiness(page: FilledPage): { ready: boolean; pending: string[]; terminal: boolean } {
  const { login, verificationRequired, remoteError } = page
  const lacks = {
    content: !page.content,
    media: !page.media,
    publish_button: !page.publishReady,
    login,
    verification: verificationRequired,
    platform_error: remoteError,
    dialog: page.blockingDialog,
  }
  const pending = Object.entries(lacks).flatMap(([name, lacking]) => (lacking ? [name] : []))
  return { ready: !pending.length, pending, terminal: login || verificationRequired || !!remoteError }
}
