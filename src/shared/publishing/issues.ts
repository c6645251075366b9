import type { PlatformAccount } from './account.ts'
import { platformContentIssues } from './content.ts'
import { sharedCopyIssues } from './copy.ts'
import type { DraftContent, PublishSettings } from './draft.ts'
import { unsupportedSettings } from './extra-settings.ts'
import { type PlatformDraft, resolveAccountPlatformDraft } from './platform-draft.ts'
import { MAIN_TITLE_LIMIT, type PlatformId, platformIds, platformMetadata } from './platforms.ts'
import { complaints } from './rules.ts'
import * as schedule from './schedule.ts'
import { isPartition, isStatement, NO_STATEMENT, REPOST_STATEMENT } from './settings.ts'
import { mainTitleIssues } from './titles.ts'

// Everything that keeps a work from being published, said alike before it is asked for and when it is.

/** What is wrong with a work's draft, wherever it goes. */
export function draftIssues(draft: DraftContent): string[] {
  const { title, settings } = draft
  const issues = draft.copySchemaVersion === 1 ? sharedCopyIssues(draft) : []
  issues.push(...mainTitleIssues(title))
  for (const id of platformIds)
    if ((settings.platforms?.[id]?.title ?? '').length > MAIN_TITLE_LIMIT)
      issues.push(`${platformMetadata[id].name}标题最多 ${MAIN_TITLE_LIMIT} 字`)
  if (schedule.resolve(settings).conflict) issues.push('请先为该作品确认一个统一发布时间')
  return issues
}

/** What is wrong with the words that a platform would get. */
export const platformCopyIssues = (platform: PlatformId, draft: PlatformDraft): string[] => [
  ...new Set([...(draft.titleIssues ?? []), ...platformContentIssues(platform, draft)]),
]

/** Bilibili's own lists; what an account isn't offered can't be chosen for it. */
export interface BilibiliLists {
  partitions: { id: string | number }[]
  statements: { id: string | number }[]
}

/** Why a platform wouldn't take this draft, which was made for it or for an account there. */
export function publishIssues(
  platform: PlatformId,
  draft: PlatformDraft,
  { lists, now }: { lists?: BilibiliLists; now?: number } = {},
): string[] {
  const { name, fields, visibility, declaration, hasPartitions } = platformMetadata[platform]
  const { settings, chapters } = draft
  const labels = unsupportedSettings(platform, settings).map(({ label }) => label)
  if (chapters.length) labels.unshift('章节')
  const issues = labels.length ? [`请先清除不支持的旧设置：${labels.join('、')}`] : []
  issues.push(...schedule.issues(platform, settings.scheduleAt, now), ...platformCopyIssues(platform, draft))
  if (fields.includes('visibility') && !visibility.includes(settings.visibility))
    issues.push(`${name}不支持当前可见范围`)
  if (fields.includes('declaration') && !declaration.includes(settings.declaration))
    issues.push(`${name}不支持当前作品声明`)
  if (hasPartitions) issues.push(...bilibiliIssues(settings, lists))
  return issues
}

function bilibiliIssues({ bilibili, watermark }: PublishSettings, lists?: BilibiliLists): string[] {
  const { copyright, partitionId, source, creationStatementId: statement } = bilibili
  const has = (list: { id: string | number }[] | undefined, wanted: string) =>
    !list || list.some(({ id }) => String(id) === wanted)
  if (lists && !lists.partitions.length) return ['尚未取得该账号的 B站分区，请先刷新投稿选项']
  const isRepost = copyright === 'repost'
  return complaints([
    [!isPartition(partitionId) || !has(lists?.partitions, partitionId), '请选择 B站投稿分区'],
    [
      !isStatement(statement) || (statement !== NO_STATEMENT && !has(lists?.statements, statement)),
      '请选择 B站创作声明',
    ],
    [isRepost !== (statement === REPOST_STATEMENT), 'B站创作声明与原创或转载选择不一致'],
    [isRepost && !source.trim(), '请填写 B站转载来源'],
    [isRepost && watermark === true, 'B站转载稿件不支持添加水印，请关闭水印后发布'],
  ])
}

type Account = Pick<PlatformAccount, 'name' | 'platform' | 'publishDefaults'>

/** What an account gets of a work, and why it wouldn't take it. */
export function accountDraft(
  draft: DraftContent,
  account: Account,
  lists?: BilibiliLists,
): { draft: PlatformDraft; issues: string[] } {
  const resolved = resolveAccountPlatformDraft(draft, account)
  return { draft: resolved, issues: publishIssues(account.platform, resolved, { lists }) }
}

/** What each account gets of a work; refuses with all that the first one wouldn't take. */
export function accountDrafts(draft: DraftContent, accounts: Account[]): PlatformDraft[] {
  const common = draftIssues(draft)
  if (common.length) throw new Error(common.join('；'))
  return accounts.map(account => {
    const { draft: resolved, issues } = accountDraft(draft, account)
    if (issues.length) throw new Error(`${account.name}：${issues.join('；')}`)
    return resolved
  })
}
