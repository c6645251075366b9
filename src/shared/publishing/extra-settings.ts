import { declared, type PlatformId, platformIds } from './platforms/declared.ts'
import type { PlatformRecord } from './platforms/spec.ts'

// What the platforms' own pages offer beyond the settings that all of them share. What no publisher sets by itself is
// known all the same: stored drafts may hold it, and then publishing waits until the user has cleared it.

export type SettingValue = string | boolean
type Option = readonly [value: SettingValue, label: string]

export interface PublishSettingField {
  label: string
  type: 'text' | 'select' | 'boolean' | 'time' // a time of day: HH:MM
  /** Counts as not set. */
  default?: SettingValue
  options?: readonly Option[]
  optionsByPlatform?: Partial<Record<PlatformId, readonly Option[] | undefined>>
  /** Only a person can set it, on the platform's page. */
  review: boolean
}

const text = (label: string) => ({ label, type: 'text' as const, default: '' })
const flag = (label: string, usual: boolean | undefined, yes: string, no: string) => {
  const options: Option[] = [
    [true, yes],
    [false, no],
  ]
  return {
    label,
    type: 'boolean' as const,
    ...(usual !== undefined && { default: usual }),
    options: usual ? options : options.reverse(),
  }
}

function byPlatform<Value>(read: (record: PlatformRecord) => Value): Record<PlatformId, Value> {
  return Object.fromEntries(platformIds.map(id => [id, read(declared[id])])) as Record<PlatformId, Value>
}

const declarations: Option[] = [
  ['', '不添加声明'],
  ['ai', '含 AI 生成内容'],
  ['fiction', '虚构演绎，仅供娱乐'],
  ['opinion', '个人观点，仅供参考'],
  ['marketing', '内容包含营销广告'],
  ['self_shot', '内容为自行拍摄'],
  ['repost', '内容为转载'],
]
const declarationsOf = (values: readonly string[]) => declarations.filter(([value]) => values.includes(String(value)))

const known = {
  location: text('位置'),
  collection: text('合集'),
  hotspot: text('关联热点'),
  link: text('链接'),
  activity: text('活动'),
  crossPost: text('同时发布到其他账号'),
  authorDeclaration: {
    label: '内容声明',
    type: 'select' as const,
    default: '',
    options: declarations,
    optionsByPlatform: byPlatform(({ statements }) => (statements.length ? declarationsOf(statements) : undefined)),
  },
  allowSameFrame: flag('允许别人跟我拍同框', true, '允许', '不允许'),
  showNearby: flag('作品展示在同城页', true, '展示', '不展示'),
  pkCover: flag('PK 封面', false, '开启', '关闭'),
  authorService: text('作者服务'),
  originalStatement: flag('原创声明', false, '声明原创', '不声明'),
  groupChat: text('关联群聊'),
  referenceNote: text('引用笔记'),
  poll: text('添加投票'),
  markedPeople: text('标记地点或朋友'),
  route: text('路线'),
  audienceList: text('指定可见/不可见账号'),
  defaultPublishTime: { label: '默认发布时刻（本地时间）', type: 'time' as const, default: '' },
  shootingTime: text('拍摄时间'),
  shootingLocation: text('拍摄地点'),
  repostSource: text('转载来源'),
  allowComment: flag('允许评论', true, '允许', '不允许'),
  allowDanmaku: flag('允许弹幕', true, '允许', '不允许'),
  allowRepost: flag('允许转载', true, '允许', '不允许'),
  charge: flag('充电专属', false, '开启', '关闭'),
  dynamicText: text('同步动态内容'),
  watermark: flag('添加水印', undefined, '开启', '关闭'), // unset, the platform decides
  dolby: flag('杜比音效', false, '开启', '关闭'),
  hiRes: flag('Hi-Res 无损音质', false, '开启', '关闭'),
  selectedComments: flag('开启精选评论', false, '开启', '关闭'),
  hideFromProfile: flag('在个人空间投稿中隐藏', false, '开启', '关闭'),
  commercialPromotion: text('商业推广信息'),
  audienceMode: {
    label: '可见范围',
    type: 'select' as const,
    default: 'public',
    options: [
      ['public', '公开可见'],
      ['private', '仅自己可见'],
      ['friends', '仅互关好友可见'],
      ['include', '只给谁看'],
      ['exclude', '不给谁看'],
    ] as Option[],
  },
}

export type ExtraSetting = keyof typeof known

/** What each platform's page offers, and what the publishers set of it by themselves. */
export const offers = byPlatform(({ offers }) => offers)
export const automatedFields = byPlatform(({ automated }) => automated)

const automated = new Set<string>(Object.values(automatedFields).flat())

export const fields = Object.fromEntries(
  Object.entries(known).map(([key, field]) => [key, { ...field, review: !automated.has(key) }]),
) as Record<ExtraSetting, PublishSettingField>

type Settings = Readonly<Record<string, unknown>>

/** The settings of a platform's page among others, checked and trimmed. */
export function checkedExtraDefaults(platform: PlatformId, input: Settings = {}): Record<string, SettingValue> {
  const checked: Record<string, SettingValue> = {}
  for (const key of offers[platform]) {
    if (!(key in input)) continue
    const value = input[key]
    if (!fits(fields[key], platform, value)) throw new Error(`${fields[key].label}无效`)
    checked[key] = typeof value === 'string' ? value.trim() : value
  }
  return checked
}

function fits(field: PublishSettingField, platform: PlatformId, value: unknown): value is SettingValue {
  if (field.type === 'boolean') return typeof value === 'boolean'
  if (typeof value !== 'string' || value.length > 500) return false
  if (field.type === 'time' && value && !isTimeOfDay(value)) return false
  const options = field.optionsByPlatform?.[platform] ?? field.options
  return !options || options.some(([option]) => option === value)
}

export const isTimeOfDay = (value: string): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(value)

/** A stored setting that publishing can't carry out, and the value that clears it. */
export interface UnsupportedSetting {
  key: string
  label: string
  default: SettingValue
}

const shared: UnsupportedSetting[] = [
  { key: 'visibility', label: '可见范围', default: 'public' },
  { key: 'allowDownload', label: '下载权限', default: true },
  { key: 'declaration', label: '作品声明', default: '' },
]

export function unsupportedSettings(platform: PlatformId, settings: Settings = {}): UnsupportedSetting[] {
  const { takes, visibility, offers, automated } = declared[platform]
  const isSet = (value: unknown) => value !== undefined && value !== null && value !== ''
  const candidates = new Set<ExtraSetting>([...offers, 'location', 'collection', 'hotspot'])
  for (const key of automated) candidates.delete(key)
  if (visibility.includes(String(settings.audienceMode))) candidates.delete('audienceMode')
  const rows: UnsupportedSetting[] = [...candidates]
    .filter(key => isSet(settings[key]) && settings[key] !== fields[key].default)
    .map(key => ({ key, label: fields[key].label, default: fields[key].default ?? '' }))
  for (const row of shared) {
    const value = settings[row.key] as SettingValue
    if (isSet(value) && takes[row.key as keyof typeof takes]?.includes(value) === false) rows.push(row)
  }
  return rows
}
