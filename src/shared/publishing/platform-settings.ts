import type { AccountPublishDefaults } from './account.ts'
import type { BilibiliPostSettings, PlatformSettings, PublishSettings } from './draft.ts'
import * as extra from './extra-settings.ts'
import {
  isPlatform,
  MAIN_TITLE_LIMIT,
  type PlatformId,
  type PlatformSpec,
  platformIds,
  platformMetadata,
} from './platforms.ts'
import * as schedule from './schedule.ts'

// Checks what the user chose for one platform, and for one account there. What comes in was made by a page or a model.

export type PlatformRows = Partial<Record<PlatformId, PlatformSettings>>
type Row = Record<string, unknown>

export const isRecord = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest

export const isPartition = (value: unknown): boolean => /^[1-9]\d{0,5}$/.test(String(value))
export const isStatement = (value: unknown): boolean => /^(0|-?[1-9]\d{0,5})$/.test(String(value))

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

const optionalText = (fits: (value: string) => boolean) => (value: unknown) =>
  typeof value === 'string' && (!value || fits(value))

/** What may stand under a key, and what is said otherwise. */
const rules: Record<string, { fits(value: unknown, spec: PlatformSpec): boolean; message: string }> = {
  visibility: { fits: (value, spec) => spec.visibility.includes(value as string), message: '可见范围无效' },
  allowDownload: { fits: value => typeof value === 'boolean', message: '下载权限无效' },
  declaration: { fits: (value, spec) => spec.declaration.includes(value as string), message: '声明无效' },
  copyright: { fits: optionalText(value => ['original', 'repost'].includes(value)), message: '稿件类型无效' },
  partitionId: { fits: optionalText(isPartition), message: '投稿选项无效' },
  creationStatementId: { fits: optionalText(isStatement), message: '投稿选项无效' },
  source: { fits: value => isText(value, 200), message: '附加设置无效' },
  location: { fits: value => isText(value, 100), message: '附加设置无效' },
  collection: { fits: value => isText(value, 100), message: '附加设置无效' },
  hotspot: { fits: value => isText(value, 100), message: '附加设置无效' },
}

function checkedSetting(platform: PlatformId, key: string, value: unknown): unknown {
  const spec = platformMetadata[platform]
  if (key === 'scheduleAt') {
    if (typeof value !== 'string') throw new Error('定时发布时间无效')
    return schedule.normalize(value)
  }
  const rule = rules[key]
  if (!rule) return extra.checkedExtraDefaults(platform, { [key]: value })[key]
  if (!rule.fits(value, spec)) throw new Error(spec.name + rule.message)
  return typeof value === 'string' ? value.trim() : value
}

const neutral: Row = { visibility: 'public', allowDownload: true, declaration: '' }
/** The value that clears what the work says for all platforms. */
const neutralValue = (key: string) => extra.fields[key as extra.ExtraSetting]?.default ?? neutral[key] ?? ''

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
    if (row[key] !== neutralValue(key)) throw new Error(`${name}包含已停用的发布设置，请明确清除旧值`)
    checked[key] = row[key]
  }
  return checked
}

const usual: Record<string, unknown> = {
  visibility: 'public',
  allowDownload: true,
  declaration: '',
  copyright: 'original',
  partitionId: '',
  creationStatementId: '-1', // none needed
}

/** The settings that every publication through an account starts from. */
export function checkedAccountPublishDefaults(platform: PlatformId, input: unknown): AccountPublishDefaults {
  if (!isPlatform(platform)) throw new Error('发布平台无效')
  if (!isRecord(input)) throw new Error('账号发布设置无效')
  const { fields, storedAccountFields, offers, visibility } = platformMetadata[platform]
  const { defaultPublishTime, ...chosen } = input
  if (offers.includes('audienceMode') && visibility.includes(String(chosen.audienceMode)))
    chosen.visibility ??= chosen.audienceMode
  if (defaultPublishTime && !extra.isTimeOfDay(String(defaultPublishTime))) throw new Error('默认发布时刻无效')
  if (!Object.keys(chosen).every(key => storedAccountFields.includes(key)))
    throw new Error('账号默认设置不能包含视频内容或发布时间')
  const defaults: Row = { ...usual, ...platformMetadata[platform].defaults }
  const checked: AccountPublishDefaults = {}
  for (const key of storedAccountFields.filter(key => fields.includes(key))) {
    const value = checkedSetting(platform, key, chosen[key] ?? defaults[key] ?? '')
    checked[key] = bilibiliOptions.includes(key as BilibiliOption) ? value || defaults[key] : value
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
