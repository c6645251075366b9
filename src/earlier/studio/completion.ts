import { workName } from '../../page/frame/works.ts'
import { coverOf } from '../../page/screens/publishing/adopt.ts'
import type { Work } from '../../page/state/types.ts'
import type { CoverIds, DraftContent } from '../../shared/publishing/draft.ts'
import type { GenerationView } from '../../shared/publishing/snapshot.ts'

// Is there anything left to fill in before a work can be published?

type Draft = Partial<DraftContent>
type Words = Pick<Draft, 'title' | 'description' | 'tags'>

/** Stands in drafts that nobody has touched. */
const PLACEHOLDER = '待编辑标题'

/** Does a work have words that somebody, or a model, has written for it? */
export function hasContent(
  work: Work,
  draft: Draft = {},
  generations: GenerationView[] = [],
  name = workName(work),
): boolean {
  const isWritten = ({ workId, status, result }: GenerationView) =>
    workId === work.id && status === 'complete' && !!result
  if (draft.generatedAt || draft.generationRequestId || generations.some(isWritten)) return true
  const given = name.replace(/\.[^.]*$/, '').slice(0, 30)
  const hasWords = ({ title = '', description = '', tags = [] }: Words) =>
    !['', PLACEHOLDER, given].includes(title.trim()) || !!description.trim() || tags.some(tag => tag.trim())
  return [draft, ...Object.values(draft.settings?.platforms ?? {})].some(hasWords)
}

const noCovers: CoverIds = { portrait: '', landscape: '' }

export const missingCovers = ({ coverId = '', coverIds = noCovers }: Draft): (keyof CoverIds)[] =>
  (['portrait', 'landscape'] as const).filter(kind => !coverOf({ coverId, coverIds }, kind))

export const needsFill = (...about: Parameters<typeof hasContent>): boolean =>
  !hasContent(...about) || missingCovers(about[1] ?? {}).length > 0
