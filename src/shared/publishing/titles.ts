import { MAIN_TITLE_LIMIT, type PlatformId, platformMetadata } from './platforms.ts'

// Which title a platform shows: the work's own, or the short one where that is too long. Lengths are UTF-16 units.

export const channelsTitleLimit = 16
export const shortTitleLimit = 16

/** What 视频号 would make of a title. */
export function channelsTitleText(value: string | null | undefined): string {
  return String(value ?? '')
    .replace(/[\u200b\ufeff]/g, '')
    .replace(/[^\p{Script=Han}A-Za-z0-9\s《》“”‘’"':：+＋?？%％℃]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}

export const channelsTitleLength = (value: string | null | undefined): number => channelsTitleText(value).length

export const isPlain = (value: string): boolean => /^[\p{Script=Han}A-Za-z0-9 ]*$/u.test(value)

export function shortTitleIssues(value: string | undefined): string[] {
  const title = value?.trim()
  if (!title) return ['请填写备用短标题']
  const issues: string[] = []
  if (title.length > shortTitleLimit) issues.push(`备用短标题最多 ${shortTitleLimit} 字`)
  if (!isPlain(title)) issues.push('备用短标题仅支持中文、英文、数字和空格')
  return issues
}

export const mainTitleIssues = (value: string): string[] =>
  value.length > MAIN_TITLE_LIMIT ? [`主标题最多 ${MAIN_TITLE_LIMIT} 字`] : []

export interface TitleResolution {
  title: string
  titleSource: 'common' | 'platform' | 'fallback-short'
  usedShortTitle: boolean
  /** Why this title can't be published. */
  issues: string[]
}

interface TitleChoice {
  title: string
  shortTitle?: string
  source?: 'common' | 'platform'
}

export function resolveTitle(platform: PlatformId, { title, shortTitle, source }: TitleChoice): TitleResolution {
  const { name, limits } = platformMetadata[platform]
  const kept = (issues: string[]): TitleResolution => ({
    title,
    titleSource: source ?? 'common',
    usedShortTitle: false,
    issues,
  })
  const wrong = [...mainTitleIssues(title), ...writtenIssues(title)]
  if (wrong.length) return kept(wrong)
  if (title.length <= limits.title)
    return kept(platformMetadata[platform].words.plainTitle ? channelsIssues(title) : [])
  const shortIssues = shortTitleIssues(shortTitle)
  if (shortIssues.length) return kept(shortIssues.map(issue => `${name}原标题超过 ${limits.title} 字，${issue}`))
  return { title: shortTitle!.trim(), titleSource: 'fallback-short', usedShortTitle: true, issues: [] }
}

function writtenIssues(title: string): string[] {
  if (!title.trim()) return ['请填写有效标题']
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return /[\u0000-\u001f\u007f]/.test(title) ? ['标题含不支持的控制字符'] : []
}

export const channelsIssues = (title: string): string[] =>
  channelsTitleText(title) === title ? [] : ['视频号短标题含不支持的符号，请调整后发布']
