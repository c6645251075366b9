import { combinedText, sharedCopyFields, sharedCopyLimits } from '../../../shared/publishing/copy.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import type { CopyField } from '../../../shared/publishing/draft-fields.ts'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import { resolvePlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import { MAIN_TITLE_LIMIT, type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { shortTitleIssues, shortTitleLimit } from '../../../shared/publishing/titles.ts'

// How much room the words have, told beside each field while they are typed.

export interface FieldNote {
  count: string
  /** Says more about the count. */
  hint?: string
  over: boolean
  error?: string
  /** No more can be typed. */
  longest?: number
}

/** Room for a description, unless every platform of a work has more. */
const USUAL_LENGTH = 1000

/** The platform among them that counts all the words as one text. */
const countsAll = (platforms: PlatformId[]) =>
  platforms.map(platform => platformMetadata[platform]).find(({ words }) => words.countsAll)

/** What stands beside each field of a work that goes to these platforms. */
export function fieldNotes(draft: DraftContent, platforms: PlatformId[]): Record<CopyField, FieldNote> {
  const { title, shortTitle = '', copySchemaVersion } = draft
  const isShared = copySchemaVersion === 1
  const errors = isShared ? sharedCopyFields(draft) : {}
  const titleLimit = isShared ? sharedCopyLimits.title : MAIN_TITLE_LIMIT
  const short = isShared ? errors.shortTitle : shortTitle.trim() && shortTitleIssues(shortTitle).join('；')
  return {
    title: {
      count: `${title.length}/${titleLimit}`,
      over: !title.trim() || title.length > titleLimit,
      error: errors.title,
      longest: titleLimit,
    },
    shortTitle: {
      count: `${shortTitle.length}/${shortTitleLimit}`,
      over: !!short,
      error: short,
      longest: shortTitleLimit,
    },
    description: { ...descriptionNote(draft, platforms), error: errors.description },
    tags: { ...topicsNote(draft, platforms), error: errors.tags },
  }
}

function descriptionNote({ title, description, tags }: DraftContent, platforms: PlatformId[]): FieldNote {
  const lengths = platforms.map(platform => platformMetadata[platform].limits.description)
  const longest = lengths.length ? Math.max(USUAL_LENGTH, Math.min(...lengths)) : USUAL_LENGTH
  const strict = countsAll(platforms)
  if (strict) {
    const used = combinedText(title.trim(), description.trim(), tags).length
    const { combined } = strict.limits
    const hint = `${strict.name}标题、描述和话题合计最多 ${combined} 字`
    return { count: `合计 ${used}/${combined}`, hint, over: used > combined!, longest }
  }
  const used = [...description].length
  return { count: `${used}/${longest}`, hint: `描述最多 ${longest} 字`, over: used > longest, longest }
}

const MANY = 10

function topicsNote({ tags, copySchemaVersion }: DraftContent, platforms: PlatformId[]): FieldNote {
  const isShared = copySchemaVersion === 1
  const most = isShared ? sharedCopyLimits.tags : (countsAll(platforms)?.limits.tags ?? MANY)
  const { tagLength } = sharedCopyLimits
  const isShort = platforms.some(platform => platformMetadata[platform].limits.tagLength <= tagLength)
  return {
    count: `最多 ${most} 个${isShared || isShort ? ` · 每个 ${tagLength} 字` : ''}`,
    hint: `已填写 ${tags.length} 个话题`,
    over: tags.length > most || (isShort && tags.some(tag => tag.length > tagLength)),
  }
}

/** What each platform would say first to the words as they stand. A missing title is said once, at its field. */
export const platformWarnings = (draft: DraftContent, platforms: PlatformId[]): string[] =>
  draft.title.trim()
    ? platforms.flatMap(platform => platformCopyIssues(platform, resolvePlatformDraft(draft, platform)).slice(0, 1))
    : []
