/*
 * Checks a draft against what can be set for a note and answers the reasons against it as
 * sentences for the user. Both exported functions share wordRules for the lengths and differ in
 * the settings: apiDraftIssues refuses invalid, conflicting or unsupported values, while
 * formDraftIssues refuses settings that the form's flow leaves unset, even valid ones.
 */
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { xiaohongshuText } from '../../../shared/publishing/post-text.ts'
import { complaints, type Rule } from '../../../shared/publishing/rules.ts'

// Why 小红书 doesn't take a draft, by its page's own services and by its form.

const isFlag = (value: unknown) => value === undefined || typeof value === 'boolean'

const { limits, visibility: visibilities } = platformMetadata.xiaohongshu

/**
 * The title is counted in code points and the text in UTF-16 units: an emoji such as 😀 is 1 in the
 * title but 2 in the text.
 */
const wordRules = (draft: DraftContent): Rule[] => [
  [[...draft.title].length > limits.title, `小红书标题最多 ${limits.title} 字，请缩短后发布`],
  [xiaohongshuText(draft).length > limits.description, `小红书正文和话题合计最多 ${limits.description} 字`],
]

export function apiDraftIssues(draft: DraftContent, now = Date.now()): string[] {
  const { visibility, originalStatement, allowComment, declaration, authorDeclaration } = draft.settings
  const { scheduleAt, location, collection, hotspot, allowDownload } = draft.settings
  // Both fields can carry a declaration; undefined and '' mean none and pass.
  const undeclarable =
    !['', 'original', 'ai'].includes(declaration ?? '') || !['', 'ai'].includes(String(authorDeclaration ?? ''))
  // The schedule is tested as "not later than now" because an unreadable date parses to NaN, which
  // compares false and so is refused too.
  return complaints([
    ...wordRules(draft),
    [!!visibility && !visibilities.includes(visibility), '小红书可见范围仅支持公开、仅自己和互关好友'],
    [!isFlag(originalStatement), '小红书原创声明无效'],
    [!isFlag(allowComment), '小红书评论权限无效'],
    [undeclarable, '小红书暂不支持此内容声明'],
    [declaration === 'original' && originalStatement === false, '小红书原创声明设置冲突，请统一后发布'],
    [!!scheduleAt && !(Date.parse(scheduleAt) > now), '定时发布时间必须晚于当前时间'],
    [!!location, '小红书暂不支持自动设置位置'],
    [!!collection, '小红书暂不支持自动设置合集'],
    [!!hotspot, '小红书暂不支持自动设置热点'],
    [allowDownload === false, '小红书暂未提供可验证的下载权限设置'],
    [draft.chapters.length > 0, '小红书暂不支持自动设置章节'],
  ])
}

/** What the page's form has is filled in by hand only. */
export function formDraftIssues(draft: DraftContent): string[] {
  // Permissions count as set when they are exactly false; undefined leaves the page's own choice
  // and passes.
  const { scheduleAt, originalStatement, declaration, authorDeclaration, allowComment, allowDownload } = draft.settings
  const { location, collection, hotspot } = draft.settings
  const unset: Rule[] = [
    [!!scheduleAt, '定时发布'],
    [originalStatement === true || declaration === 'original', '原创声明'],
    [allowComment === false, '禁止评论'],
    [declaration === 'ai' || authorDeclaration === 'ai', 'AI声明'],
    [allowDownload === false, '禁止下载'],
    [!!location, '位置'],
    [!!collection, '合集'],
    [!!hotspot, '热点'],
    [draft.chapters.length > 0, '章节'],
  ]
  const labels = complaints(unset)
  return [
    ...complaints(wordRules(draft)),
    ...labels.map(label => `当前小红书网页备用流程尚未核实${label}，请使用自动准备或调整发布设置后继续`),
  ]
}
