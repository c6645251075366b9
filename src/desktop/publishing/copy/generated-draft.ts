import { isDeepStrictEqual } from 'node:util'
import { sharedCopyFields } from '../../../shared/publishing/copy.ts'
import type { CoverIds, DraftContent, GeneratedDraft } from '../../../shared/publishing/draft.ts'
import { checkedDraft, copyFields } from '../../../shared/publishing/draft-fields.ts'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import { resolvePlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import { type PlatformId, platformIds } from '../../../shared/publishing/platforms.ts'
import { mainTitleIssues } from '../../../shared/publishing/titles.ts'
import type { CopySuggestion, GenerationRequest } from '../records/generation-request.ts'
import type { Publishing } from '../records/publishing.ts'
import { isSource } from '../records/save-draft.ts'
import { mergeCopy, mergeGeneratedPlatforms } from './merge.ts'

/** The draft that a request ends with. What the user has saved until now is in it, so it is read as late as this. */
export function generatedDraft(
  publishing: Publishing,
  request: GenerationRequest,
  copy: CopySuggestion,
  coverIds: CoverIds,
): GeneratedDraft {
  const { workId, requestId: generationRequestId } = request
  const saved = publishing.draft(workId)
  const origin = saved && publishing.own('generationRequests').find(one => isSource(one, saved))
  const baseline = origin && (origin.suggestion ?? origin.titleReviewSuggestion ?? origin.result)
  const merged = mergeCopy({ request, copy, saved, baseline, untouched: isUntouched(saved) })
  const now = Date.now()
  const others = publishing.state.generationRequests.map(({ result }) => (result?.generatedAt ?? 0) + 1)
  const generatedAt = Math.max(now, ...others)
  const input = { ...merged, accountIds: saved?.accountIds ?? [], coverIds, generatedAt, generationRequestId }
  const draft = checkedDraft(input, { allowInvalidTitleLength: true })
  // Only what is wrong with the words that stand there now: some of them may be the user's.
  const copyFieldErrors = draft.copySchemaVersion === 1 ? sharedCopyFields(draft) : {}
  const tooLong = mainTitleIssues(draft.title).join('；')
  const titleWarning = tooLong || (draft.title === copy.title && copy.titleWarning)
  const shortTitleWarning = draft.shortTitle === copy.shortTitle && copy.shortTitleWarning
  const { generationNotice } = copy
  const platformWarnings = warningsOf(draft)
  return {
    ...draft,
    generatedAt,
    generationRequestId,
    ...(titleWarning && { titleWarning }),
    ...(generationNotice && { generationNotice }),
    ...(shortTitleWarning && { shortTitleWarning }),
    ...(Object.keys(copyFieldErrors).length && { copyFieldErrors }),
    ...(platformWarnings && { platformWarnings }),
    workId,
    updatedAt: now,
  }
}

/** Every new work has a draft with a title that nobody wrote. */
const isUntouched = (saved: DraftContent | undefined): boolean =>
  !!saved && !saved.description && !saved.tags.length && !saved.shortTitle && !saved.fieldOrigins?.title

function warningsOf(draft: DraftContent): Partial<Record<PlatformId, string>> | undefined {
  const rows = platformIds
    .filter(platform => draft.settings.platforms?.[platform])
    .map(platform => [platform, platformCopyIssues(platform, resolvePlatformDraft(draft, platform)).join('；')])
    .filter(([, issues]) => issues)
  return rows.length ? Object.fromEntries(rows) : undefined
}

/** Words that were written before and never taken over, in the draft as it is now. */
export function knownDraft(
  publishing: Publishing,
  { workId, overwriteManual, startingContent }: GenerationRequest,
  result: GeneratedDraft,
): GeneratedDraft {
  const saved = publishing.draft(workId)
  if (!saved) return structuredClone(result)
  const { settings, accountIds } = saved
  const known: GeneratedDraft = { ...result, settings, accountIds }
  if (overwriteManual && startingContent) {
    const rows = [result.settings.platforms ?? {}, settings.platforms, undefined, startingContent.platforms] as const
    known.settings = { ...result.settings, ...settings, platforms: mergeGeneratedPlatforms(...rows) }
    known.fieldOrigins = { ...result.fieldOrigins }
    for (const key of copyFields) {
      const now = saved[key] ?? (key === 'tags' ? [] : '')
      if (isDeepStrictEqual(now, startingContent[key])) continue
      Object.assign(known, { [key]: now })
      if (key === 'title' || key === 'shortTitle') known.fieldOrigins[key] = saved.fieldOrigins?.[key] ?? 'manual'
    }
  }
  return structuredClone(known)
}
