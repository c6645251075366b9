import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PublishDraft } from '../../../shared/publishing/draft.ts'
import { isDeliveryStatus, statusRule } from '../../../shared/publishing/status.ts'
import type { Parts } from '../../base/record-journal.ts'
import type { GenerationRequest, SourceAlias } from './generation-request.ts'

// What publishing remembers, of everybody who signs in here. Rows are replaced or added, and only drafts ever go.

export interface PublishingState {
  drafts: PublishDraft[] // one for each owner and work
  deliveries: Delivery[]
  sourceAliases: SourceAlias[]
  generationRequests: GenerationRequest[]
}

type ProjectOf = (workId: string) => Pick<Delivery, 'projectId' | 'projectName'>

export const WINDOW_IS_CLOSED = '发布窗口已关闭，可重新检查后继续'
const UNSURE = '发布结果需核对'
export const DAMAGED = '发布记录损坏，请保留数据并联系支持'

export const parts = {
  drafts: { id: ({ owner, workId }: PublishDraft) => `${owner} ${workId}` },
  deliveries: { id: ({ id }: Delivery) => id },
  sourceAliases: { id: ({ owner, operationId, sourceKey }: SourceAlias) => `${owner} ${operationId} ${sourceKey}` },
  generationRequests: { id: ({ owner, requestId }: GenerationRequest) => `${owner} ${requestId}` },
} satisfies Parts

/** The records as the end of the last process left them. */
export function readState(stored: unknown, projectOf: ProjectOf): PublishingState {
  const records = stored === undefined ? { drafts: [], deliveries: [] } : (Object(stored) as Partial<PublishingState>)
  const { drafts, deliveries, sourceAliases, generationRequests } = records
  const state = { drafts, deliveries, sourceAliases: sourceAliases ?? [], generationRequests: generationRequests ?? [] }
  if (!Array.isArray(state.sourceAliases)) throw new Error('作品来源关联损坏，请保留记录联系支持')
  if (!Object.values(state).every(Array.isArray)) throw new Error(DAMAGED)
  for (const request of state.generationRequests) if (request.status === 'running') request.status = 'retryable'
  for (const delivery of state.deliveries!) {
    Object.assign(delivery, ofAnotherVersion(delivery))
    Object.assign(delivery, repair(delivery, projectOf))
  }
  return state as PublishingState
}

/** Where a status says nothing here, nobody knows whether anything was sent. */
const ofAnotherVersion = ({ status, cancelPreviousStatus: before }: Delivery): Partial<Delivery> => ({
  ...(!isDeliveryStatus(status) && { status: 'unknown', message: UNSURE }),
  ...(before && !isDeliveryStatus(before) && { cancelPreviousStatus: 'unknown' }),
})

function repair(delivery: Delivery, projectOf: ProjectOf): Partial<Delivery> {
  const { workId, projectId, projectName } = delivery
  const project = projectId && projectName ? {} : projectOf(workId)
  return {
    ...project,
    ...(projectId && { projectId }),
    ...(projectName && { projectName }),
    ...(lostVerification(delivery) && { verificationInterrupted: true }),
    ...stopped(delivery),
    ...(delivery.status === 'verification_required' && {
      message: '验证窗口已中断，请先核对平台发布结果，避免重复发布',
    }),
  }
}

/** What a delivery becomes when the application ends: nothing that may have been sent is ever sent again by itself. */
export function stopped({ status, preparedForReview }: Delivery): Partial<Delivery> | undefined {
  // The page that the user was to look at goes with its window.
  if (status === 'review' && preparedForReview)
    return { preparedForReview: false, reviewSurfaceSession: '', message: WINDOW_IS_CLOSED }
  const next = statusRule(status).stopped
  if (!next) return undefined
  return {
    status: next,
    ...(next === 'unknown' && { message: UNSURE }),
    ...(status === 'verification_required' && { verificationInterrupted: true }),
  }
}

/** Records from before the flag: a verification that was asked for and never ended. */
function lostVerification(delivery: Delivery): boolean {
  const { platform, status, verificationKind, verificationRequestedAt: asked, updatedAt } = delivery
  const { verificationCompletedAt, verifiedAt } = delivery
  if (platform !== 'douyin' || status !== 'unknown' || 'verificationInterrupted' in delivery) return false
  if (!verificationKind || !asked || updatedAt < asked) return false
  return ![verificationCompletedAt, verifiedAt].some(ended => ended && ended >= asked)
}
