import { combinedText, sharedCopyFields, sharedCopyLimits } from '../../../shared/publishing/copy.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import { resolvePlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import { MAIN_TITLE_LIMIT, type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { shortTitleIssues, shortTitleLimit } from '../../../shared/publishing/titles.ts'
import type { CopyField } from './drafts.ts'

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

const KUAISHOU = platformMetadata.kuaishou.limits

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

/** 快手 counts all the words as one text. */
function descriptionNote({ title, description, tags }: DraftContent, platforms: PlatformId[]): FieldNote {
  const onlyBilibili = platforms.length > 0 && platforms.every(platform => platform === 'bilibili')
  const longest = platformMetadata[onlyBilibili ? 'bilibili' : 'douyin'].limits.description
  if (platforms.includes('kuaishou')) {
    const used = combinedText(title.trim(), description.trim(), tags).length
    const { combined } = KUAISHOU
    const hint = `快手标题、描述和话题合计最多 ${combined} 字`
    return { count: `合计 ${used}/${combined}`, hint, over: used > combined!, longest }
  }
  const used = [...description].length
  return { count: `${used}/${longest}`, hint: `描述最多 ${longest} 字`, over: used > longest, longest }
}

const MANY = 10

function topicsNote({ tags, copySchemaVersion }: DraftContent, platforms: PlatformId[]): FieldNote {
  const isShared = copySchemaVersion === 1
  const toKuaishou = platforms.includes('kuaishou')
  const toBilibili = platforms.includes('bilibili')
  const most = isShared || toKuaishou ? KUAISHOU.tags : MANY
  const { tagLength } = platformMetadata.bilibili.limits
  return {
    count: `最多 ${most} 个${isShared || toBilibili ? ` · 每个 ${tagLength} 字` : ''}`,
    hint: `已填写 ${tags.length} 个话题`,
    over: tags.length > most || (toBilibili && tags.some(tag => tag.length > tagLength)),
  }
}

/** What each platform would say first to the words as they stand. A missing title is said once, at its field. */
export const platformWarnings = (draft: DraftContent, platforms: PlatformId[]): string[] =>
  draft.title.trim()
    ? platforms.flatMap(platform => platformCopyIssues(platform, resolvePlatformDraft(draft, platform)).slice(0, 1))
    : []
