import type { PublishDraft } from '../../../shared/publishing/draft.ts'
import { checkedDraft } from '../../../shared/publishing/draft-fields.ts'
import { coverFile, draftCoverIds } from './covers.ts'
import type { GenerationRequest } from './generation-request.ts'
import type { Publishing } from './publishing.ts'
import type { PublishingState } from './state.ts'

/** A draft as it can be stored: of a work that is there, for accounts and with covers of the signed-in person. */
export function validated(publishing: Publishing, workId: string, input: unknown): PublishDraft {
  publishing.work(workId)
  const draft = checkedDraft(input)
  if (publishing.draft(workId)?.copySchemaVersion === 1) draft.copySchemaVersion = 1
  for (const id of draft.accountIds) publishing.sources.account(id)
  for (const id of draftCoverIds(draft)) coverFile(publishing, id)
  return { ...draft, workId, owner: publishing.owner(), updatedAt: Date.now() }
}

/** Keeps the draft of a work. What the model wrote for it counts as seen once a draft was saved from it. */
export function saveDraft(publishing: Publishing, workId: string, input: unknown): PublishDraft {
  const draft = validated(publishing, workId, input)
  const taken = publishing.own('generationRequests').filter(request => isSource(request, draft))
  publishing.change(taken, state => {
    putDrafts(state, [draft])
    for (const request of taken) request.acknowledged = true
  })
  return draft
}

export function putDrafts(state: PublishingState, drafts: PublishDraft[]): void {
  const isOld = (one: PublishDraft) => drafts.some(({ workId, owner }) => one.workId === workId && one.owner === owner)
  state.drafts = [...state.drafts.filter(draft => !isOld(draft)), ...drafts]
}

/** Whether the words of a draft came from this answer. */
export const isSource = (
  { workId, status, result }: GenerationRequest,
  draft: Pick<PublishDraft, 'workId' | 'generationRequestId' | 'generatedAt'>,
): boolean =>
  workId === draft.workId &&
  status === 'complete' &&
  !!result &&
  (result.generationRequestId === draft.generationRequestId || result.generatedAt === draft.generatedAt)
