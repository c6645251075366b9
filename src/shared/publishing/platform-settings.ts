import type { AccountPublishDefaults } from './account.ts'
import type { BilibiliPostSettings, PlatformSettings, PublishSettings } from './draft.ts'
import * as extra from './extra-settings.ts'
import { isPlatform, MAIN_TITLE_LIMIT, type PlatformId, platformIds, platformMetadata } from './platforms.ts'
import * as schedule from './schedule.ts'
import { settings, usualValue } from './settings.ts'

// Checks what the user chose for one platform, and for one account there. What comes in was made by a page or a model.

export type PlatformRows = Partial<Record<PlatformId, PlatformSettings>>
type Row = Record<string, unknown>

export const isRecord = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest

/** Topics without their signs, each once. */
export const checkedTopics = (tags: unknown[]): string[] => [
  ...new Set(tags.map(tag => String(tag).trim().replace(/^#+/, '').trim()).filter(Boolean)),
]

/** 抖音 shows the work's topics; those in a description would stand there twice. */
export const withoutTopics = (description: string): string =>
  description
    .replace(/#[^\s#]+/g, '')
    .replace(/ +/g, ' ')
    .trim()

function checkedSetting(platform: PlatformId, key: string, value: unknown): unknown {
  const spec = platformMetadata[platform]
  if (key === 'scheduleAt') {
    if (typeof value !== 'string') throw new Error('定时发布时间无效')
    return schedule.normalize(value)
  }
  const check = settings[key]?.check
  if (!check) return extra.checkedExtraDefaults(platform, { [key]: value })[key]
  if (!check.fits(value, spec)) throw new Error(spec.name + check.issue)
  return typeof value === 'string' ? value.trim() : value
}

interface RowOptions {
  allowInvalidTitleLength?: boolean
  /** The work's topics, which 抖音 always takes. */
  tags?: string[]
}

/** The words and settings of each platform that has its own. */
export function checkedPlatformSettings(input: unknown, options: RowOptions = {}): PlatformRows {
  if (!isRecord(input)) throw new Error('各平台设置无效')
  if (!Object.keys(input).every(isPlatform)) throw new Error('发布平台设置无效')
  const rows = platformIds.filter(platform => platform in input)
  return Object.fromEntries(rows.map(platform => [platform, checkedRow(platform, input[platform], options)]))
}

function checkedRow(
  platform: PlatformId,
  row: unknown,
  { allowInvalidTitleLength, tags }: RowOptions,
): PlatformSettings {
  const { name, supportedFields, legacyFields, words } = platformMetadata[platform]
  if (!isRecord(row)) throw new Error(`${name}设置无效`)
  const known = ['title', 'description', 'tags', ...supportedFields, ...legacyFields]
  if (!Object.keys(row).every(key => known.includes(key))) throw new Error(`${name}包含尚未支持的发布设置`)
  const checked: PlatformSettings = {}
  for (const key of ['title', 'description'] as const) {
    if (!(key in row)) continue
    const text = row[key]
    if (!isText(text, 10_000)) throw new Error(`${name}文案无效`)
    checked[key] = text.trim()
  }
  if (!allowInvalidTitleLength && (checked.title ?? '').length > MAIN_TITLE_LIMIT)
    throw new Error(`${name}标题最多 ${MAIN_TITLE_LIMIT} 字`)
  if ('tags' in row) {
    const list = row.tags
    if (!Array.isArray(list) || list.length > 100 || !list.every(tag => isText(tag, 1000)))
      throw new Error(`${name}话题无效`)
    checked.tags = checkedTopics(list)
  }
  if (words.topicsOfWork) {
    if (tags) checked.tags = [...tags]
    if (checked.description) checked.description = withoutTopics(checked.description)
  }
  for (const key of supportedFields) if (key in row) checked[key] = checkedSetting(platform, key, row[key])
  for (const key of legacyFields) {
    if (!(key in row)) continue
    // It clears what the work says for all platforms.
    if (row[key] !== usualValue(key)) throw new Error(`${name}包含已停用的发布设置，请明确清除旧值`)
    checked[key] = row[key]
  }
  return checked
}

/** The settings that every publication through an account starts from. */
export function checkedAccountPublishDefaults(platform: PlatformId, input: unknown): AccountPublishDefaults {
  if (!isPlatform(platform)) throw new Error('发布平台无效')
  if (!isRecord(input)) throw new Error('账号发布设置无效')
  const { fields, storedAccountFields, offers, visibility, defaults } = platformMetadata[platform]
  const { defaultPublishTime, ...chosen } = input
  if (offers.includes('audienceMode') && visibility.includes(String(chosen.audienceMode)))
    chosen.visibility ??= chosen.audienceMode
  if (defaultPublishTime && !extra.isTimeOfDay(String(defaultPublishTime))) throw new Error('默认发布时刻无效')
  if (!Object.keys(chosen).every(key => storedAccountFields.includes(key)))
    throw new Error('账号默认设置不能包含视频内容或发布时间')
  const checked: AccountPublishDefaults = {}
  for (const key of storedAccountFields.filter(key => fields.includes(key))) {
    const usual = defaults[key] ?? usualValue(key)
    const value = checkedSetting(platform, key, chosen[key] ?? usual)
    checked[key] = bilibiliOptions.includes(key as BilibiliOption) ? value || usual : value
  }
  return { ...checked, ...extra.checkedExtraDefaults(platform, chosen) }
}

export type BilibiliOption = keyof BilibiliPostSettings
export const bilibiliOptions: BilibiliOption[] = ['copyright', 'partitionId', 'source', 'creationStatementId']

/** The settings with a whole row for each platform, as the model is told of them. */
export function publicationPreferences(settings: Partial<PublishSettings> = {}): Partial<PublishSettings> {
  const rows = platformIds.map((platform): [PlatformId, PlatformSettings] => {
    const row = { ...settings.platforms?.[platform] }
    for (const key of platformMetadata[platform].supportedFields) {
      const source: Row = bilibiliOptions.includes(key as BilibiliOption) ? { ...settings.bilibili } : settings
      if (!(key in row) && key in source) row[key] = source[key]
    }
    return [platform, row]
  })
  return structuredClone({ ...settings, platforms: Object.fromEntries(rows) as PlatformRows })
}
