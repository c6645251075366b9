import { combinedText } from '../../../shared/publishing/copy.ts'
import type { PlatformSettings } from '../../../shared/publishing/draft.ts'
import {
  checkedPlatformSettings,
  checkedTopics,
  isRecord,
  type PlatformRows,
} from '../../../shared/publishing/platform-settings.ts'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { NO_STATEMENT, usualValue } from '../../../shared/publishing/settings.ts'
import { channelsTitleLimit, channelsTitleText } from '../../../shared/publishing/titles.ts'
import type { CopySuggestion, PublicationContext } from '../records/generation-request.ts'
import { middleOfFirstShot } from './normalise.ts'

// Answers in the first form, words and settings for each platform, to requests that are still open from then.

type Answer = Record<string, unknown>

/** The copy, with why its title can't stand as it is. */
export function firstFormCopy(answer: unknown, context: PublicationContext): CopySuggestion {
  const copy = publishSuggestion(answer, context)
  const platforms = generatedPlatformSettings(answer as Answer, context)
  const titleWarning = titleProblem(copy.title)
  return { ...copy, settings: { platforms }, ...(titleWarning && { titleWarning }) }
}

function titleProblem(title: string): string | undefined {
  if (title.length > channelsTitleLimit)
    return `AI 发布信息标题为 ${title.length} 字，超过视频号 ${channelsTitleLimit} 字限制，请手动精简标题；未自动重新生成`
  if (channelsTitleText(title) !== title) return 'AI 发布信息标题包含平台不支持的符号，请手动调整标题；未自动重新生成'
  return undefined
}

function publishSuggestion(answer: unknown, context: PublicationContext): Omit<CopySuggestion, 'settings'> {
  const { title, description, tags, coverTime = middleOfFirstShot(context) } = isRecord(answer) ? answer : {}
  const isCopy =
    typeof title === 'string' &&
    title.trim() &&
    typeof description === 'string' &&
    Array.isArray(tags) &&
    tags.every(tag => typeof tag === 'string')
  if (!isCopy) throw new Error('AI 发布信息格式无效，请补充作品文案后重试')
  const copy = { title: title.trim(), description: description.trim(), tags: checkedTopics(tags) }
  const fits =
    copy.tags.length <= 4 &&
    copy.tags.every(tag => [...tag].length <= 30 && !/[#\s]/.test(tag)) &&
    combinedText(copy.title, copy.description, copy.tags).length <= 500
  if (!fits) throw new Error('AI 发布信息超出了标题、话题或 500 字内容限制')
  const { duration } = context
  if (typeof coverTime !== 'number' || !(coverTime >= 0) || (duration > 0 && coverTime >= duration))
    throw new Error('AI 推荐的封面时间超出作品时长')
  return { ...copy, coverTime, chapters: [] }
}

/** Rows that hold what the model wrote and what the user chose: of the model's settings only a partition counts. */
export function generatedPlatformSettings(answer: Answer, context: PublicationContext): PlatformRows {
  const rows = (isRecord(answer.settings) ? answer.settings.platforms : undefined) ?? answer.platforms
  if (rows !== undefined && !isRecord(rows)) throw new Error('AI 各平台发布信息无效')
  const generated = platformIds.map((platform): [PlatformId, PlatformSettings] => {
    const row = rows ? rows[platform] : {}
    if (!isRecord(row)) throw new Error(`AI ${platformMetadata[platform].name}发布信息无效`)
    return [platform, { ...words(platform, row, answer), ...settings(platform, row, context) }]
  })
  return checkedPlatformSettings(Object.fromEntries(generated))
}

function words(platform: PlatformId, row: Answer, answer: Answer): PlatformSettings {
  const common = (answer.tags ?? []) as string[]
  const { words, limits } = platformMetadata[platform]
  const tags = words.topicsOfWork && common.length ? common : ((row.tags ?? common) as string[])
  return {
    title: (row.title ?? answer.title) as string,
    description: (row.description ?? answer.description) as string,
    tags: words.topicsOfWork ? tags.slice(0, limits.tags) : tags,
  }
}

function settings(platform: PlatformId, row: Answer, context: PublicationContext): PlatformSettings {
  const { supportedFields, fields, defaults, hasPartitions } = platformMetadata[platform]
  const { publishPreferences, bilibiliPartitions, bilibiliCreationStatements } = context
  const wishes: Answer = publishPreferences?.platforms?.[platform] ?? {}
  const chosen: PlatformSettings = {}
  for (const key of supportedFields) {
    const value = wishes[key] ?? (fields.includes(key) ? usualValue(key) : defaults[key])
    if (value !== undefined) chosen[key] = value
  }
  if (!hasPartitions) return chosen
  const offered = (list: { id: string | number }[] | undefined, id: unknown) =>
    list?.some(one => String(one.id) === String(id)) ? String(id) : ''
  const statement = chosen.creationStatementId || NO_STATEMENT
  return {
    ...chosen,
    copyright: chosen.copyright || usualValue('copyright'),
    partitionId: offered(bilibiliPartitions, wishes.partitionId || row.partitionId),
    creationStatementId: statement === NO_STATEMENT ? statement : offered(bilibiliCreationStatements, statement),
  }
}
