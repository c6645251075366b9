import type { Work } from '../../shared/page-state.ts'
import type { PublishingMark, PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import { withNews } from '../state/publishing-news.ts'
import { noPublishing } from '../state/shell-state.ts'
import { currentAccount } from './account.ts'
import { host } from './bridge.ts'

// Publishing as the back end last told it. It is kept while other screens are open, so that nothing begins empty, and only
// what is new is asked for.

let known: { person: string; projectId: string; answer: PublishingSnapshot } | undefined

const personNow = (): string => {
  const { server, user, sessionRevision } = currentAccount()
  return JSON.stringify([server, user?.id, sessionRevision])
}

let reading: Promise<unknown> = Promise.resolve()

/** One after the other: news belong to what was known before them. */
export function readPublishing(projectId: string): Promise<PublishingSnapshot> {
  const answer = reading.then(() => read(projectId))
  reading = answer.catch(() => {})
  return answer
}

async function read(projectId: string): Promise<PublishingSnapshot> {
  const person = personNow()
  const before = known?.person === person ? known : undefined
  const { records = 0, works = 0 }: Partial<PublishingMark> = before?.answer.at ?? {}
  const since = { records, works: before?.projectId === projectId ? works : 0 }
  const told = await host.publishingSnapshot(projectId, since)
  if (person !== personNow()) return read(projectId) // somebody else's news
  const answer = withNews(before?.answer ?? noPublishing(), told, projectId)
  known = { person, projectId, answer }
  return answer
}

/** Of any project, also one that isn't open. */
export const worksOfProject = async (projectId: string): Promise<Work[]> =>
  (await host.publishingSnapshot(projectId, { records: known?.answer.at?.records ?? 0, works: 0 })).works

/** Has anything been told of this project, to the person who is signed in? */
export const isPublishingKnown = (projectId: string): boolean =>
  known?.person === personNow() && known.projectId === projectId

export const knownPublishing = (projectId: string): PublishingSnapshot =>
  isPublishingKnown(projectId) ? known!.answer : noPublishing()
