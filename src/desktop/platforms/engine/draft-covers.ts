import type { CoverIds, DraftContent } from '../../../shared/publishing/draft.ts'

/** The covers that a draft asks for; older drafts name them in other places. */
export function requestedCovers(draft: DraftContent): CoverIds {
  const older = draft as DraftContent & { portraitCoverId?: string; landscapeCoverId?: string }
  return {
    portrait: draft.coverIds?.portrait || older.portraitCoverId || draft.coverId || '',
    landscape: draft.coverIds?.landscape || older.landscapeCoverId || '',
  }
}
