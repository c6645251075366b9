/*
 * Turns an unknown value into a `DraftContent`, or throws an error whose message names what
 * doesn't fit. `checkedDraft` walks the table `draftFields` and gives each check its raw value
 * along with the whole input; settings go on through `checkedSettings` to the checks of single
 * platforms. The same table yields the type of a draft and the lists of fields that a model may
 * write, so a new field is declared there once.
 */
import type {
  BilibiliPostSettings,
  CoverIds,
  DraftContent,
  FieldOrigin,
  PublishChapter,
  PublishSettings,
} from './draft.ts'
import * as extra from './extra-settings.ts'
import { checkedPlatformSettings, checkedTopics, isRecord } from './platform-settings.ts'
import { isPlatform, platformIds } from './platforms.ts'
import * as schedule from './schedule.ts'
import {
  type ExtraSetting,
  extraSettings,
  isPartition,
  isStatement,
  type MainSetting,
  nameOfChoice,
  retired,
  type SettingValue,
  usualValue,
} from './settings.ts'
import { mainTitleIssues } from './titles.ts'

// The form of a draft as a page, a model or an old file gives it. What a platform would say to its words is asked when
// it is published: until then the user may write what they like.

type Fields = Record<string, unknown>
interface Strictness {
  /** A written title is kept for the user to shorten. */
  allowInvalidTitleLength?: boolean
}

/**
 * An assertion: after the call TypeScript takes the condition as proven, so the checks below can
 * use their values without casts.
 */
function check(fits: unknown, message: string): asserts fits {
  if (!fits) throw new Error(message)
}

const TOO_LONG = '草稿内容过长，请精简后保存'

const isText = (value: unknown, longest = Number.POSITIVE_INFINITY): value is string =>
  typeof value === 'string' && value.length <= longest

/**
 * 36 lower-case hex digits or hyphens in any arrangement; a path such as `../x` can't pass.
 */
export const isRequestId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f-]{36}$/.test(value)

/** What came in, whole: some fields are checked against others. */
interface Input extends Strictness {
  /**
   * The draft as it came in, not yet checked: a check that needs another field has to check that
   * one itself, as `settings` does with `tags`.
   */
  draft: Fields
}

/**
 * With the option set `mainTitleIssues` has no say, and only the cap of 10,000 characters holds.
 */
const title = (value: unknown, { allowInvalidTitleLength }: Input): string => {
  const text = String(value ?? '').trim()
  if (!allowInvalidTitleLength) check(!mainTitleIssues(text).length, mainTitleIssues(text).join())
  check(text.length <= 10_000, TOO_LONG)
  return text
}
const shortTitle = (value: unknown): string | undefined => {
  check(value === undefined || isText(value, 10_000), '备用短标题无效')
  return value?.trim()
}
const description = (value: unknown): string => {
  const text = String(value ?? '').trim()
  check(text.length <= 20_000, TOO_LONG)
  return text
}
/**
 * The caps apply to what `checkedTopics` leaves, not to the list as sent. An absent list becomes
 * an empty one, but null is refused, since a default only replaces undefined.
 */
const tags = (value: unknown = []): string[] => {
  check(Array.isArray(value), '话题格式无效')
  const topics = checkedTopics(value)
  check(topics.length <= 100 && topics.every(topic => topic.length <= 1000), TOO_LONG)
  return topics
}
const fieldOrigins = (value: unknown): Record<string, FieldOrigin> | undefined => {
  check(value === undefined || areOrigins(value), '标题来源无效')
  return value && { ...value }
}
const titleSource = (value: unknown): 'common' | 'platform' | 'fallback-short' | undefined => {
  const isKnown = value === undefined || value === 'common' || value === 'platform' || value === 'fallback-short'
  check(isKnown, '最终标题来源无效')
  return value
}
/**
 * The cap of 100 counts duplicates, which are dropped afterwards; the first of each keeps its
 * place. An empty list passes, an absent one doesn't.
 */
const accountIds = (value: unknown): string[] => {
  const fits = Array.isArray(value) && value.length <= 100 && value.every(id => id && isText(id))
  check(fits, '发布账号无效')
  return [...new Set(value as string[])]
}
/**
 * Text that reads as a number is taken: `'12.5'` becomes 12.5, and null becomes 0.
 */
const coverTime = (value: unknown = 0): number => {
  const seconds = Number(value)
  check(Number.isFinite(seconds) && seconds >= 0, '封面时间无效')
  return seconds
}
const generationRequestId = (value: unknown): string | undefined => {
  check(value === undefined || isRequestId(value), '发布信息生成请求无效')
  return value
}

interface Field {
  /** Makes what is stored of whatever came in: the usual value of nothing, where the draft can't go without one. */
  check: (value: unknown, input: Input) => unknown
  /** A model writes it: `words` that the user may have changed meanwhile, or `moments` of the video. */
  written?: 'words' | 'moments'
}

/** All that a draft holds. Its type, its check, what it starts with and what a model may write of it follow from here. */
export const draftFields = {
  title: { check: title, written: 'words' },
  copySchemaVersion: { check: value => (value === 1 ? value : undefined) },
  shortTitle: { check: shortTitle, written: 'words' },
  fieldOrigins: { check: fieldOrigins },
  titleSource: { check: titleSource },
  usedShortTitle: {
    // Derived from `titleSource` alone; a value sent under this name is ignored. `fallback-short`
    // gives true, `common` false, and without a source the field stays out of the draft.
    check: (_, { draft }) => (draft.titleSource === undefined ? undefined : draft.titleSource === 'fallback-short'),
  },
  description: { check: description, written: 'words' },
  tags: { check: tags, written: 'words' },
  accountIds: { check: accountIds },
  coverId: { check: value => (isText(value) ? value : '') },
  coverIds: { check: checkedCovers },
  coverTime: { check: coverTime, written: 'moments' },
  settings: { check: (value, input) => checkedSettings(value, { ...input, tags: tags(input.draft.tags) }) },
  chapters: { check: checkedChapters, written: 'moments' },
  generatedAt: { check: value => (value ? Number(value) : undefined) },
  generationRequestId: { check: generationRequestId },
} satisfies Record<string, Field>

/**
 * The names whose entry carries the given `written`. This works because `satisfies` checks the
 * table without widening its entries to `Field`.
 */
type Names<Kind> = {
  [Name in keyof typeof draftFields]: (typeof draftFields)[Name] extends { written: Kind } ? Name : never
}[keyof typeof draftFields]

/**
 * The same choice as `Names`, made at run time; the cast is needed because `Object.entries` gives
 * names as plain strings.
 */
const written = <Kind extends Field['written']>(kind: Kind) =>
  Object.entries<Field>(draftFields).flatMap(([name, field]) => (field.written === kind ? [name] : [])) as Names<Kind>[]

export type CopyField = Names<'words'>
export const copyFields = written('words')
export const momentFields = written('moments')

/**
 * Goes by the table and not by the input, so unknown fields are dropped without an error. The
 * first check that fails, in the order of the table, ends it.
 */
export function checkedDraft(draft: unknown, options: Strictness = {}): DraftContent {
  check(isRecord(draft), '发布内容无效')
  const values = Object.entries<Field>(draftFields).map(([name, field]) => [
    name,
    field.check(draft[name], { ...options, draft }),
  ])
  // Only undefined is left out; an empty text, 0 and false are stored.
  return Object.fromEntries(values.filter(([, value]) => value !== undefined))
}

function areOrigins(value: unknown): value is Record<string, FieldOrigin> {
  const isField = (key: string) => {
    // `platform:douyin:title` gives `douyin` and `title`; a plain `title` gives no platform.
    // Further parts land in `rest` and make the key invalid.
    const [platform, field = '', ...rest] = key.startsWith('platform:') ? key.split(':').slice(1) : [undefined, key]
    // A short title belongs to the work as a whole, so it has no origin per platform.
    const isCopy = copyFields.includes(field as CopyField) && !(platform && field === 'shortTitle')
    return !rest.length && (!platform || isPlatform(platform)) && isCopy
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

function checkedChapters(input: unknown = []): PublishChapter[] {
  check(Array.isArray(input) && input.length <= 50, '章节格式无效')
  let last = -1
  return input.map((chapter: Fields | null) => {
    const { start, title } = chapter ?? {}
    // Starts must rise strictly, and `last` begins at -1 so that the first may be 0. Of 0, 12.5
    // and 12.5 the third is refused.
    const follows = typeof start === 'number' && Number.isFinite(start) && start >= 0 && start > last
    // Spreading counts code points, so an emoji outside the basic plane counts as one; blanks at
    // the ends count too, as trimming comes later.
    check(follows && isText(title) && title.trim() && [...title].length <= 30, '章节格式无效')
    last = start
    return { start, title: title.trim() }
  })
}

export function checkedSettings(input: unknown = {}, options: Strictness & { tags?: string[] } = {}): PublishSettings {
  check(isRecord(input), '发布设置无效')
  const chosen = (key: MainSetting) => {
    // `??` and not `||`: a chosen false or empty text must not turn into the usual value.
    const value = input[key] ?? usualValue(key)
    check(nameOfChoice(key, value) !== undefined, '请检查可见范围、下载权限和自主声明')
    return value
  }
  const [visibility, allowDownload, declaration] = [
    chosen('visibility'),
    chosen('allowDownload'),
    chosen('declaration'),
  ]
  const { scheduleScope } = input
  const scheduleAt = schedule.normalize((input.scheduleAt ?? '') as string)
  check(scheduleScope === undefined || scheduleScope === 'work', '发布时间范围无效')
  const bilibili = checkedPost(input.bilibili ?? {})
  // Names are given by position, so the order of `retired` decides which text lands where.
  const [location = '', collection = '', hotspot = ''] = retired.map(key => {
    const value = input[key] ?? ''
    check(isText(value, 100), '位置、合集和热点最多 100 字')
    return value.trim()
  })
  // The extras are spread after the fixed fields and would win over them; `checkedExtras` leaves
  // out the `retired` ones, so the trimmed texts above stay.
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

/**
 * Stricter than the draft around it: an unknown key is an error here. An empty type or statement
 * takes the usual value, while an empty partition is kept as not chosen.
 */
function checkedPost(input: unknown): BilibiliPostSettings {
  const known = ['copyright', 'partitionId', 'source', 'creationStatementId']
  check(isRecord(input) && Object.keys(input).every(key => known.includes(key)), 'B站投稿设置无效')
  const copyright = input.copyright || usualValue('copyright')
  const partitionId = input.partitionId ?? ''
  const source = input.source ?? ''
  const creationStatementId = input.creationStatementId || usualValue('creationStatementId')
  const fits =
    (copyright === 'original' || copyright === 'repost') &&
    isText(partitionId) &&
    (!partitionId || isPartition(partitionId)) &&
    isText(creationStatementId) &&
    isStatement(creationStatementId)
  check(fits && isText(source, 200), '请检查B站稿件类型、分区和转载来源')
  return { copyright, partitionId, source: source.trim(), creationStatementId }
}

/** What a work says for all platforms fits when it fits one of those that know it. */
function checkedExtras(input: Fields): Record<string, SettingValue> {
  const checked: Record<string, SettingValue> = {}
  for (const key of Object.keys(extraSettings) as ExtraSetting[]) {
    if (input[key] === undefined || retired.includes(key)) continue
    // Asks the platforms that offer the setting, in the order of `platformIds`, and stores the
    // first accepted form. Comparing with undefined lets an accepted false count.
    const value = platformIds
      .filter(platform => extra.offers[platform].includes(key))
      .map(platform => accepted(platform, key, input[key]))
      .find(one => one !== undefined)
    check(value !== undefined, `发布附加设置无效：${key}`)
    checked[key] = value
  }
  return checked
}

function accepted(platform: (typeof platformIds)[number], key: ExtraSetting, value: unknown) {
  try {
    // A refusal is thrown, but here it only means that this platform doesn't take the value; the
    // next may.
    return extra.checkedExtraDefaults(platform, { [key]: value })[key]
  } catch {
    return undefined
  }
}
