import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import { noPublishing } from '../state/shell-state.ts'
import { currentAccount } from './account.ts'
import { host } from './bridge.ts'

// Publishing as the back end last told it. It is kept while other screens are open, so that nothing begins empty.

let known: { owner: string; answer: PublishingSnapshot } | undefined

const ownerOf = (projectId: string): string => {
  const { server, user, sessionRevision } = currentAccount()
  return JSON.stringify([server, user?.id, sessionRevision, projectId])
}

export async function readPublishing(projectId: string): Promise<PublishingSnapshot> {
  const owner = ownerOf(projectId)
  const answer = await host.publishingSnapshot(projectId)
  if (owner === ownerOf(projectId)) known = { owner, answer }
  return answer
}

/** Has anything been told of this project, to the person who is signed in? */
export const isPublishingKnown = (projectId: string): boolean => known?.owner === ownerOf(projectId)

export const knownPublishing = (projectId: string): PublishingSnapshot =>
  isPublishingKnown(projectId) ? known!.answer : noPublishing()
