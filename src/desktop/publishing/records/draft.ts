import type { BilibiliPostSettings, CoverIds, DraftContent, PublishSettings } from '../../../shared/publishing/draft.ts'
import * as extra from '../../../shared/publishing/extra-settings.ts'
import {
  checkedPlatformSettings,
  checkedTopics,
  isPartition,
  isRecord,
  isStatement,
} from '../../../shared/publishing/platform-settings.ts'
import { isPlatform, platformIds } from '../../../shared/publishing/platforms.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import { mainTitleIssues } from '../../../shared/publishing/titles.ts'

// The form of a draft as a page, a model or an old file gives it. What a platform would say to its words is asked when
// it is published: until then the user may write what they like.

type Fields = Record<string, unknown>
interface Strictness {
  /** A written title is kept for the user to shorten. */
  allowInvalidTitleLength?: boolean
}

function check(fits: unknown, message: string): asserts fits {
  if (!fits) throw new Error(message)
}

const isText = (value: unknown, longest = Number.POSITIVE_INFINITY): value is string =>
  typeof value === 'string' && value.length <= longest

export const isRequestId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f-]{36}$/.test(value)

export function checkedDraft(input: unknown, options: Strictness = {}): DraftContent {
  check(isRecord(input), '发布内容无效')
  const title = String(input.title ?? '').trim()
  const description = String(input.description ?? '').trim()
  const { shortTitle = '', tags: topics = [], fieldOrigins, titleSource, generationRequestId } = input
  if (!options.allowInvalidTitleLength) check(!mainTitleIssues(title).length, mainTitleIssues(title).join())
  check(isText(shortTitle, 10_000), '备用短标题无效')
  check(fieldOrigins === undefined || areOrigins(fieldOrigins), '标题来源无效')
  check(
    titleSource === undefined || ['common', 'platform', 'fallback-short'].includes(titleSource as string),
    '最终标题来源无效',
  )
  check(Array.isArray(topics), '话题格式无效')
  const tags = checkedTopics(topics)
  const fits = title.length <= 10_000 && description.length <= 20_000 && tags.length <= 100
  check(fits && tags.every(tag => tag.length <= 1000), '草稿内容过长，请精简后保存')
  const { accountIds } = input
  check(
    Array.isArray(accountIds) && accountIds.length <= 100 && accountIds.every(id => id && isText(id)),
    '发布账号无效',
  )
  const coverIds = checkedCovers(input.coverIds)
  const coverTime = Number(input.coverTime ?? 0)
  check(Number.isFinite(coverTime) && coverTime >= 0, '封面时间无效')
  const chapters = checkedChapters(input.chapters)
  check(generationRequestId === undefined || isRequestId(generationRequestId), '发布信息生成请求无效')
  return {
    title,
    ...(input.copySchemaVersion === 1 && { copySchemaVersion: 1 }),
    ...('shortTitle' in input && { shortTitle: shortTitle.trim() }),
    ...(fieldOrigins !== undefined && { fieldOrigins: { ...(fieldOrigins as DraftContent['fieldOrigins']) } }),
    ...(titleSource !== undefined && {
      titleSource: titleSource as DraftContent['titleSource'],
      usedShortTitle: titleSource === 'fallback-short',
    }),
    description,
    tags,
    accountIds: [...new Set(accountIds as string[])],
    coverId: isText(input.coverId) ? input.coverId : '',
    coverIds,
    coverTime,
    settings: checkedSettings(input.settings, { ...options, tags }),
    chapters,
    ...(!!input.generatedAt && { generatedAt: Number(input.generatedAt) }),
    ...(generationRequestId !== undefined && { generationRequestId }),
  }
}

function areOrigins(value: unknown): boolean {
  const isField = (key: string) => {
    const [platform, field = '', ...rest] = key.startsWith('platform:') ? key.split(':').slice(1) : [undefined, key]
    const fields = ['title', 'description', 'tags', ...(platform ? [] : ['shortTitle'])]
    return !rest.length && (!platform || isPlatform(platform)) && fields.includes(field)
  }
  return isRecord(value) && Object.entries(value).every(([key, by]) => isField(key) && (by === 'ai' || by === 'manual'))
}

function checkedCovers(input: unknown): CoverIds {
  const covers = input ?? {}
  check(isRecord(covers), '封面格式无效')
  const portrait = covers.portrait || ''
  const landscape = covers.landscape || ''
  check(isText(portrait) && isText(landscape), '封面格式无效')
  return { portrait, landscape }
}

function checkedChapters(input: unknown = []): DraftContent['chapters'] {
  check(Array.isArray(input) && input.length <= 50, '章节格式无效')
  let last = -1
  return input.map((chapter: Fields | null) => {
    const { start, title } = chapter ?? {}
    const follows = typeof start === 'number' && Number.isFinite(start) && start >= 0 && start > last
    check(follows && isText(title) && title.trim() && [...title].length <= 30, '章节格式无效')
    last = start
    return { start, title: title.trim() }
  })
}

export function checkedSettings(input: unknown = {}, options: Strictness & { tags?: string[] } = {}): PublishSettings {
  check(isRecord(input), '发布设置无效')
  const visibility = input.visibility ?? 'public'
  const allowDownload = input.allowDownload ?? true
  const declaration = input.declaration ?? ''
  const common =
    ['public', 'friends', 'private'].includes(visibility as string) &&
    typeof allowDownload === 'boolean' &&
    ['', 'original', 'ai'].includes(declaration as string)
  check(common, '请检查可见范围、下载权限和自主声明')
  const { scheduleScope } = input
  const scheduleAt = schedule.normalize((input.scheduleAt ?? '') as string)
  check(scheduleScope === undefined || scheduleScope === 'work', '发布时间范围无效')
  const bilibili = checkedPost(input.bilibili ?? {})
  const [location = '', collection = '', hotspot = ''] = retired.map(key => {
    const value = input[key] ?? ''
    check(isText(value, 100), '位置、合集和热点最多 100 字')
    return value.trim()
  })
  return {
    visibility: visibility as PublishSettings['visibility'],
    allowDownload: allowDownload as boolean,
    scheduleAt,
    declaration: declaration as PublishSettings['declaration'],
    ...(scheduleScope === 'work' && { scheduleScope }),
    bilibili,
    location,
    collection,
    hotspot,
    ...checkedExtras(input),
    ...(input.platforms !== undefined && { platforms: checkedPlatformSettings(input.platforms, options) }),
  }
}

function checkedPost(input: unknown): BilibiliPostSettings {
  const known = ['copyright', 'partitionId', 'source', 'creationStatementId']
  check(isRecord(input) && Object.keys(input).every(key => known.includes(key)), 'B站投稿设置无效')
  const copyright = input.copyright || 'original'
  const partitionId = input.partitionId ?? ''
  const source = input.source ?? ''
  const creationStatementId = input.creationStatementId || '-1'
  const fits =
    (copyright === 'original' || copyright === 'repost') &&
    isText(partitionId) &&
    (!partitionId || isPartition(partitionId)) &&
    isText(creationStatementId) &&
    isStatement(creationStatementId)
  check(fits && isText(source, 200), '请检查B站稿件类型、分区和转载来源')
  return { copyright, partitionId, source: source.trim(), creationStatementId }
}

const retired = ['location', 'collection', 'hotspot']

/** What a work says for all platforms fits when it fits one of those that know it. */
function checkedExtras(input: Fields): Record<string, extra.SettingValue> {
  const checked: Record<string, extra.SettingValue> = {}
  for (const key of Object.keys(extra.fields) as extra.ExtraSetting[]) {
    if (input[key] === undefined || retired.includes(key)) continue
    const value = platformIds
      .filter(platform => extra.platforms[platform].includes(key))
      .map(platform => accepted(platform, key, input[key]))
      .find(one => one !== undefined)
    check(value !== undefined, `发布附加设置无效：${key}`)
    checked[key] = value
  }
  return checked
}

function accepted(platform: (typeof platformIds)[number], key: extra.ExtraSetting, value: unknown) {
  try {
    return extra.checkedExtraDefaults(platform, { [key]: value })[key]
  } catch {
    return undefined
  }
}
