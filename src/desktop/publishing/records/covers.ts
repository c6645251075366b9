import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { CoverIds, DraftContent } from '../../../shared/publishing/draft.ts'
import type { Publishing } from './publishing.ts'

// Who may use which cover. A new one belongs to its maker while the application runs; then only a draft keeps it.

type Covered = Pick<DraftContent, 'coverId' | 'coverIds'>

export function registerCover(publishing: Publishing, id: string): string {
  publishing.pendingCovers.set(id, publishing.owner())
  return id
}

export const draftCoverIds = ({ coverId, coverIds }: Covered): string[] => [
  ...new Set([coverId, ...Object.values(coverIds ?? {})].filter(Boolean)),
]

/** The wanted covers, and where none was chosen the one that the publisher took from the video. */
export const deliveryCoverIds = ({ derivedCoverIds }: Delivery, wanted?: Partial<CoverIds>): CoverIds => ({
  portrait: wanted?.portrait || derivedCoverIds?.portrait || '',
  landscape: wanted?.landscape || derivedCoverIds?.landscape || '',
})

/** A draft, a publication or a written text of the signed-in person has it. */
export function isCoverUsed(publishing: Publishing, id: string): boolean {
  const uses = (one: Covered) => draftCoverIds(one).includes(id)
  return (
    publishing.own('drafts').some(uses) ||
    publishing.deliveries().some(one => uses({ ...one.draft, coverIds: deliveryCoverIds(one, one.draft.coverIds) })) ||
    publishing.own('generationRequests').some(({ result }) => result && uses(result))
  )
}

/** The file of a cover that the signed-in person may use, whether or not it is still there. */
export function coverFile(publishing: Publishing, id: string): string {
  if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error('封面不存在')
  if (publishing.pendingCovers.get(id) !== publishing.owner() && !isCoverUsed(publishing, id))
    throw new Error('封面不属于当前账号')
  return join(publishing.folder, 'covers', `${id}.jpg`)
}

export const hasCovers = (publishing: Publishing, draft: Covered): boolean =>
  draftCoverIds(draft).every(id => existsSync(coverFile(publishing, id)))
