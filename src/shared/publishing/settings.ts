import type { PlatformRecord } from './platforms/spec.ts'

// All that can be set of a publication besides its words and covers: a row each. What a platform calls otherwise stands in
// its record.

export type SettingValue = string | boolean
export type Choice = readonly [value: SettingValue, name: string]

export interface Setting {
  /** Beside its field; messages may call it by another name. */
  label: string
  name?: string
  /** What is to be known before it is set. */
  help: string
  type: 'text' | 'select' | 'boolean' | 'time' // a time of day: HH:MM
  /** Holds until somebody chooses otherwise, and counts as not set. Without it the platform decides. */
  usual?: SettingValue
  choices?: readonly Choice[]
  /** What a platform takes, and what is said of anything else. */
  check?: { fits(value: unknown, platform: PlatformRecord): boolean; issue: string }
}

const isText = (value: unknown, longest: number) => typeof value === 'string' && value.length <= longest
const optional = (fits: (value: string) => boolean) => (value: unknown) =>
  typeof value === 'string' && (!value || fits(value))
const short = { fits: (value: unknown) => isText(value, 100), issue: '附加设置无效' }

/** Of 哔哩哔哩's statements: nothing to declare, and taken from elsewhere. */
export const NO_STATEMENT = '-1'
export const REPOST_STATEMENT = '-2'
export const isPartition = (value: unknown): boolean => /^[1-9]\d{0,5}$/.test(String(value))
export const isStatement = (value: unknown): boolean => /^(0|-?[1-9]\d{0,5})$/.test(String(value))

/** Those that several platforms have in common, and 哔哩哔哩's own. */
const main = {
  visibility: {
    label: '谁可以看',
    name: '可见范围',
    help: '请选择可见范围。',
    type: 'select',
    usual: 'public',
    choices: [
      ['public', '公开'],
      ['friends', '好友可见'],
      ['private', '仅自己'],
    ],
    check: { fits: (value, { visibility }) => visibility.includes(value as string), issue: '可见范围无效' },
  },
  allowDownload: {
    label: '允许下载',
    name: '下载权限',
    help: '是否允许他人下载作品。',
    type: 'boolean',
    usual: true,
    choices: [
      [true, '允许'],
      [false, '不允许'],
    ],
    check: { fits: value => typeof value === 'boolean', issue: '下载权限无效' },
  },
  declaration: {
    label: '作品声明',
    help: '请按作品实际情况选择声明。',
    type: 'select',
    usual: '',
    choices: [
      ['', '不添加声明'],
      ['original', '原创'],
      ['ai', 'AI 生成'],
    ],
    check: { fits: (value, { declaration }) => declaration.includes(value as string), issue: '声明无效' },
  },
  copyright: {
    label: '投稿类型',
    help: '请选择自制或转载，转载须填写来源。',
    type: 'select',
    usual: 'original',
    choices: [
      ['original', '自制'],
      ['repost', '转载'],
    ],
    check: { fits: optional(value => ['original', 'repost'].includes(value)), issue: '稿件类型无效' },
  },
  partitionId: {
    label: '投稿分区',
    help: '请选择投稿分区；无选项时请刷新。',
    type: 'select',
    usual: '',
    check: { fits: optional(isPartition), issue: '投稿选项无效' },
  },
  creationStatementId: {
    label: '创作声明',
    help: '请按作品实际情况选择创作声明。',
    type: 'select',
    usual: NO_STATEMENT,
    check: { fits: optional(isStatement), issue: '投稿选项无效' },
  },
  source: {
    label: '转载来源',
    help: '请填写真实转载来源，最多 200 字。',
    type: 'text',
    usual: '',
    check: { fits: value => isText(value, 200), issue: '附加设置无效' },
  },
} satisfies Record<string, Setting>

const text = (label: string, help: string) => ({ label, help, type: 'text' as const, usual: '' })
const flag = (label: string, usual: boolean | undefined, [yes, no]: [string, string], help: string) => {
  const choices: Choice[] = [
    [true, yes],
    [false, no],
  ]
  return { label, help, type: 'boolean' as const, usual, choices: usual ? choices : choices.reverse() }
}
const ALLOWED: [string, string] = ['允许', '不允许']
const ON: [string, string] = ['开启', '关闭']

/**
 * What the platforms' own pages offer beyond these. What no publisher sets by itself is known all the same: stored drafts
 * may hold it, and then publishing waits until the user has cleared it.
 */
const extra = {
  location: { ...text('位置', '请选择真实关联的地点。'), check: short },
  collection: { ...text('合集', '请选择当前账号已有的合集。'), check: short },
  hotspot: { ...text('关联热点', '请选择可关联的热点。'), check: short },
  link: text('链接', '请填写当前账号支持挂载的链接。'),
  activity: text('活动', '请选择当前账号可参加的活动。'),
  crossPost: text('同时发布到其他账号', '请选择已授权同步发布的账号。'),
  authorDeclaration: {
    label: '内容声明',
    help: '请按内容实际情况选择声明。',
    type: 'select',
    usual: '',
    choices: [
      ['', '不添加声明'],
      ['ai', '含 AI 生成内容'],
      ['fiction', '虚构演绎，仅供娱乐'],
      ['opinion', '个人观点，仅供参考'],
      ['marketing', '内容包含营销广告'],
      ['self_shot', '内容为自行拍摄'],
      ['repost', '内容为转载'],
    ],
  },
  allowSameFrame: flag('允许别人跟我拍同框', true, ALLOWED, '是否允许他人拍同框。'),
  showNearby: flag('作品展示在同城页', true, ['展示', '不展示'], '是否展示在同城页。'),
  pkCover: flag('PK 封面', false, ON, '是否开启 PK 封面。'),
  authorService: text('作者服务', '请选择当前账号已开通的作者服务。'),
  originalStatement: flag(
    '原创声明',
    false,
    ['声明原创', '不声明'],
    '默认不声明；开启需有原创权限。与 AI 生成声明独立。',
  ),
  groupChat: text('关联群聊', '请选择可关联的群聊。'),
  referenceNote: text('引用笔记', '请选择可引用的笔记。'),
  poll: text('添加投票', '需在平台确认投票问题与选项。'),
  markedPeople: text('标记地点或朋友', '请选择需要标记的地点或朋友。'),
  route: text('路线', '请选择可关联的路线。'),
  audienceList: text('指定可见/不可见账号', '请填写指定可见或不可见的账号。'),
  defaultPublishTime: {
    label: '默认发布时刻（本地时间）',
    help: '格式 HH:mm，使用本地时间；日期需在平台确认。',
    type: 'time',
    usual: '',
  },
  shootingTime: text('拍摄时间', '请填写真实拍摄时间。'),
  shootingLocation: text('拍摄地点', '请填写真实拍摄地点。'),
  repostSource: text('转载来源', '请填写真实转载来源。'),
  allowComment: flag('允许评论', true, ALLOWED, '是否允许评论。'),
  allowDanmaku: flag('允许弹幕', true, ALLOWED, '是否允许弹幕。'),
  allowRepost: flag('允许转载', true, ALLOWED, '请选择当前账号可用的选项。'),
  charge: flag('充电专属', false, ON, '请选择当前账号可用的选项。'),
  dynamicText: text('同步动态内容', '请填写投稿时同步发布的动态内容。'),
  watermark: flag('添加水印', undefined, ON, '默认跟随平台。自制可选择添加或不添加水印，B站转载稿件不支持添加水印。'),
  dolby: flag('杜比音效', false, ON, '仅支持符合杜比音效规格的视频。'),
  hiRes: flag('Hi-Res 无损音质', false, ON, '仅支持符合 Hi-Res 规格的音频。'),
  selectedComments: flag('开启精选评论', false, ON, '是否开启精选评论。'),
  hideFromProfile: flag('在个人空间投稿中隐藏', false, ON, '是否在个人空间投稿列表中隐藏。'),
  commercialPromotion: text('商业推广信息', '请如实填写商业推广信息。'),
  audienceMode: {
    label: '可见范围',
    help: '请选择可见范围，指定账号时须填写账号名单。',
    type: 'select',
    usual: 'public',
    choices: [
      ['public', '公开可见'],
      ['private', '仅自己可见'],
      ['friends', '仅互关好友可见'],
      ['include', '只给谁看'],
      ['exclude', '不给谁看'],
    ],
  },
} satisfies Record<string, Setting>

/** Accepted once, and in stored drafts still; no publisher sets them. */
export const retired: ExtraSetting[] = ['location', 'collection', 'hotspot']

export type MainSetting = keyof typeof main
export type ExtraSetting = keyof typeof extra

const mainSettings: Record<MainSetting, Setting> = main
export const extraSettings: Record<ExtraSetting, Setting> = extra
export const settings: Record<string, Setting | undefined> = { ...main, ...extra }

/** Also of what has no row, like a time: nothing is set. */
export const usualValue = (key: string): SettingValue => settings[key]?.usual ?? ''

export const nameOfChoice = (key: MainSetting, value: unknown): string | undefined =>
  mainSettings[key].choices?.find(([choice]) => choice === value)?.[1]
