/*
 * Adapts publishing's records to the interface that work renaming uses. Most calls pass straight
 * through to publishing or to the name-sync functions, with the publishing records as their shared
 * state. Two answers are worked out here: whether a text was generated for a given request, and
 * whether a work is still occupied by publishing or writing.
 */
import { unresolvedCancellation } from '../../shared/publishing/status.ts'
import type { Account } from '../account/account.ts'
import type { NameRecords } from '../works/names/work-name-sync.ts'
import {
  applyNameSyncState,
  captureNameSync,
  type NameSyncCapture,
  nameSyncState,
  planNameSync,
} from './copy/name-sync.ts'
import { generationSource } from './copy/source.ts'
import type { SourceAlias } from './records/generation-request.ts'
import type { Publishing } from './records/publishing.ts'

/** What publishing knows of a work that is to get another name. */
export const nameRecords = (
  publishing: Publishing,
  account: Pick<Account, 'guard'>,
  isWriting: (workId: string) => boolean,
): NameRecords => ({
  owner: () => publishing.owner(),
  guard: message => account.guard(message),
  // The work itself is dropped; the call matters only for failing.
  assertWork: workId => void publishing.work(workId),
  // A fingerprint is given only for a complete request that has a result. An unknown request, one
  // of another work or an unfinished one gives undefined.
  writtenFor(workId, requestId) {
    const isAsked = (one: { workId: string; requestId: string }) => one.workId === workId && one.requestId === requestId
    const request = publishing.own('generationRequests').find(isAsked)
    return request?.status === 'complete' && request.result ? request.fingerprint : undefined
  },
  draft: workId => publishing.draft(workId),
  // Open is whatever is neither published nor cancelled, so an interrupted delivery still counts.
  // A cancelled one counts only as long as its cancellation is unresolved.
  isPublishing(workId) {
    const isOpen = publishing.deliveries().some(delivery => {
      const { status } = delivery
      return (
        delivery.workId === workId &&
        status !== 'published' &&
        (status !== 'canceled' || unresolvedCancellation(delivery))
      )
    })
    return isOpen || isWriting(workId)
  },
  capture: workId => captureNameSync(publishing, workId),
  // The caller carries the capture without knowing its type, so it has to hand back what `capture`
  // gave it.
  plan: (capture, source, operationId) => planNameSync(publishing, capture as NameSyncCapture, source, operationId),
  aliases: workId => nameSyncState(publishing, workId),
  // Both lists lose their type at this interface as well; the casts check nothing at run time.
  changeAliases: (workId, expected, next) =>
    applyNameSyncState(publishing, workId, expected as SourceAlias[], next as SourceAlias[]),
  contextHash: workId => generationSource(publishing, workId).contextHash,
})
