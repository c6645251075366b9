import type { CoverIds, DraftContent, GeneratedDraft, PlatformSettings } from '../../../shared/publishing/draft.ts'
import { copyFields, momentFields } from '../../../shared/publishing/draft-fields.ts'
import { MAIN_TITLE_LIMIT, platformIds } from '../../../shared/publishing/platforms.ts'
import { shortTitleIssues } from '../../../shared/publishing/titles.ts'
import type { Edited, WorkForm } from './drafts.ts'

// Takes words that a model wrote into a form in which the user may have typed meanwhile: what they changed stays.

export type Starting = Pick<WorkForm, 'draft' | 'edits'>

/** The form as it is when words are asked for. */
export const starting = ({ draft, edits }: WorkForm): Starting => structuredClone({ draft, edits })

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Why nothing of an answer can be taken. Newer ones are taken as they are, with their faults marked. */
export function refusal({ copySchemaVersion, title, shortTitle, settings }: GeneratedDraft): string | undefined {
  if (copySchemaVersion === 1) return undefined
  const titles = [title, ...Object.values(settings.platforms ?? {}).map(row => row.title ?? '')]
  if (titles.some(text => text.length > MAIN_TITLE_LIMIT))
    return `AI 标题超过 ${MAIN_TITLE_LIMIT} 字，原内容和本次生成结果已保留，请核对后修改`
  if (!title.trim() || shortTitleIssues(shortTitle).length)
    return 'AI 未返回完整有效的主标题和备用短标题，原内容已保留；请补齐备用短标题并保存，或核对本次生成结果'
  return undefined
}

export function adopt(form: WorkForm, before: Starting, result: GeneratedDraft): void {
  const { draft } = form
  const untouched = (key: keyof DraftContent) => same(draft[key], before.draft[key])
  const typedMeanwhile = (field: Edited) => form.edits[field] !== before.edits[field]

  for (const field of copyFields) {
    if (result[field] === undefined || !untouched(field) || typedMeanwhile(field)) continue
    Object.assign(draft, { [field]: result[field] })
    draft.fieldOrigins = { ...draft.fieldOrigins, [field]: 'ai' }
  }
  for (const key of momentFields)
    if (result[key] !== undefined && untouched(key)) Object.assign(draft, { [key]: result[key] })
  for (const kind of ['portrait', 'landscape'] as const)
    if (result.coverIds?.[kind] && !coverOf(draft, kind)) setCover(draft, kind, result.coverIds[kind])
  adoptPlatforms(draft, before.draft, result, typedMeanwhile)

  const { copySchemaVersion, generatedAt, generationRequestId } = result
  if (copySchemaVersion === 1) draft.copySchemaVersion = 1
  Object.assign(draft, { generatedAt, generationRequestId })
  form.titleWarning = (draft.title === result.title && result.titleWarning) || ''
}

/** Words of single platforms: one text for all takes their place, or the platform's own new ones do. */
function adoptPlatforms(
  draft: DraftContent,
  before: DraftContent,
  result: GeneratedDraft,
  typedMeanwhile: (field: Edited) => boolean,
) {
  const rows = structuredClone(draft.settings.platforms ?? {})
  for (const platform of platformIds) {
    const row: PlatformSettings = rows[platform] ?? {}
    for (const key of ['title', 'description', 'tags'] as const) {
      const kept = typedMeanwhile(`platform:${platform}:${key}`)
      if (kept || !same(row[key], before.settings.platforms?.[platform]?.[key])) continue
      const written = result.copySchemaVersion === 1 ? undefined : result.settings.platforms?.[platform]?.[key]
      if (written === undefined) delete row[key]
      else Object.assign(row, { [key]: written })
    }
    if (Object.keys(row).length) rows[platform] = row
    else delete rows[platform]
  }
  draft.settings = { ...draft.settings, platforms: rows }
}

/** Older drafts have one cover, which counts as the upright one. */
export const coverOf = (
  { coverId, coverIds }: Pick<DraftContent, 'coverId' | 'coverIds'>,
  kind: keyof CoverIds,
): string => coverIds[kind] || (kind === 'portrait' ? coverId : '')

export function setCover(draft: DraftContent, kind: keyof CoverIds, id: string): void {
  draft.coverIds = { ...draft.coverIds, [kind]: id }
  if (kind === 'portrait') draft.coverId = id
}
