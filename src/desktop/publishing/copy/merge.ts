import { isDeepStrictEqual } from 'node:util'
import type { DraftContent, PublishDraft } from '../../../shared/publishing/draft.ts'
import { type CopyField, copyFields } from '../../../shared/publishing/draft-fields.ts'
import type { PlatformRows } from '../../../shared/publishing/platform-settings.ts'
import { platformIds } from '../../../shared/publishing/platforms.ts'
import type { CopySuggestion, GenerationRequest } from '../records/generation-request.ts'

// Joins what the model wrote with what the user has written meanwhile: nobody's typing is ever lost.

interface Sources {
  request: GenerationRequest
  copy: CopySuggestion
  /** The draft as it is stored now. */
  saved: PublishDraft | undefined
  /** The words that the draft was taken from, when those were the model's too. */
  baseline: CopySuggestion | DraftContent | undefined
  /** The draft holds only what every new work starts with. */
  untouched: boolean
}

export function mergeCopy({ request, copy, saved, baseline, untouched }: Sources): Record<string, unknown> {
  const { overwriteManual, startingContent, startingTitles = {} } = request
  const starting: Partial<Record<CopyField, unknown>> = startingContent ?? startingTitles
  const stays = (key: CopyField): boolean => {
    if (!saved || !(key in saved)) return false
    const now = saved[key] ?? (key === 'tags' ? [] : '')
    if (!untouched && now.length && !copy[key]?.length) return true // nothing is no better
    const asAtStart = key in starting && isDeepStrictEqual(starting[key], now)
    if (overwriteManual && (startingContent || asAtStart)) return !asAtStart
    return !untouched && !isDeepStrictEqual(baseline?.[key], now)
  }
  const merged: Record<string, unknown> = { ...saved, ...copy }
  const origins: DraftContent['fieldOrigins'] = { ...saved?.fieldOrigins }
  for (const key of copyFields) {
    const kept = stays(key)
    if (kept) merged[key] = saved![key]
    if (key in copy && (key === 'title' || key === 'shortTitle'))
      origins[key] = kept ? (saved!.fieldOrigins?.[key] ?? 'manual') : 'ai'
  }
  const rows = untouched && !(overwriteManual && startingContent) ? undefined : saved?.settings.platforms
  const platforms = mergeGeneratedPlatforms(
    copy.settings.platforms ?? {},
    rows,
    baseline?.settings.platforms,
    overwriteManual ? startingContent?.platforms : undefined,
  )
  return { ...merged, fieldOrigins: origins, settings: { ...saved?.settings, platforms } }
}

/**
 * Rows of the model under those of the user. A value of the user's gives way when it is still the one that the model
 * wrote before (`baseline`), or, where the user asked for new words, the one that stood there when they asked.
 */
export function mergeGeneratedPlatforms(
  generated: PlatformRows,
  existing: PlatformRows = {},
  baseline: PlatformRows = {},
  overwriteStarting?: PlatformRows,
): PlatformRows {
  const result = structuredClone(generated)
  for (const platform of platformIds) {
    const row = existing[platform]
    if (!row) continue
    const merged = { ...result[platform] }
    for (const [key, value] of Object.entries(row)) {
      const isContent = ['title', 'description', 'tags'].includes(key)
      const before = (isContent && overwriteStarting ? overwriteStarting : baseline)[platform]
      const unchanged = !!before && key in before && isDeepStrictEqual(before[key], value)
      if ((overwriteStarting && !isContent) || !unchanged) merged[key] = structuredClone(value)
    }
    result[platform] = merged
  }
  return result
}
