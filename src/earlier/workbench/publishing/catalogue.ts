/*
 * Builds one constant table, at load, of what can be preset on each platform. Key lists written as
 * strings are split into arrays and joined, platform by platform, with the shared metadata, while
 * a single settings table keyed by setting serves all platforms. The dialog walks a platform's
 * accountFields and looks up each key in the settings and in that platform's hints. A key added to
 * a platform therefore needs an entry in the hints as well, or the dialog shows its general help
 * text.
 */
import { fields, type PublishSettingField } from '../../../shared/publishing/extra-settings.ts'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { SettingValue } from '../../../shared/publishing/settings.ts'

// What an account's defaults hold on each platform, for the dialog that edits them. Names, limits and choices that the
// application has too come from there.

export interface CatalogField extends Omit<PublishSettingField, 'review' | 'default'> {
  /**
   * Required here although the shared field may lack it: the settings table fills the gap with
   * true.
   */
  default: SettingValue
  /** The value has to be confirmed on the platform's own page. */
  review?: boolean
}

interface CatalogPlatform {
  name: string
  accountFields: readonly string[]
  fields: readonly string[]
  limits: (typeof platformMetadata)[PlatformId]['limits']
  visibility: readonly string[]
  declaration: readonly string[]
  cover: string
}

/**
 * Keys are parted by exactly one space, since a second one would split into an empty key. Their
 * order is the order in which the dialog shows the fields.
 */
const accountFields: Record<PlatformId, string> = {
  douyin: 'visibility allowDownload declaration collection authorDeclaration location hotspot crossPost',
  kuaishou:
    'visibility allowDownload declaration authorDeclaration location allowSameFrame showNearby pkCover authorService activity',
  channels: 'location collection link activity authorDeclaration shootingTime shootingLocation repostSource',
  xiaohongshu:
    'audienceMode collection originalStatement authorDeclaration location groupChat referenceNote poll markedPeople route activity pkCover audienceList',
  bilibili:
    'visibility copyright partitionId creationStatementId collection watermark commercialPromotion dolby hiRes allowComment allowDanmaku selectedComments dynamicText hideFromProfile',
}
/**
 * Kept apart from the account keys because a draft also has settings that make no sense as a
 * lasting default, such as scheduleAt and source.
 */
const draftFields: Record<PlatformId, string> = {
  douyin: 'visibility allowDownload scheduleAt declaration location collection hotspot',
  kuaishou: 'visibility allowDownload declaration scheduleAt',
  channels: 'scheduleAt',
  xiaohongshu: 'scheduleAt',
  bilibili: 'visibility copyright partitionId source creationStatementId scheduleAt',
}
/**
 * An entry replaces the choices of the shared metadata as a whole; platforms without one keep
 * theirs.
 */
const visibility: Partial<Record<PlatformId, string[]>> = { xiaohongshu: ['public'] }
const declaration: Partial<Record<PlatformId, string[]>> = { douyin: ['', 'original', 'ai'], kuaishou: ['', 'ai'] }

/** The application knows which of them it sets by itself; here most are confirmed on the platform's page. */
const WITHOUT_REVIEW = ['allowSameFrame', 'showNearby']
/**
 * The shared review mark is taken off and set afresh, so it is either true or absent. The default
 * uses ??, so a false or an empty text given by the shared field survives and only a missing one
 * becomes true.
 */
const settings: Record<string, CatalogField> = Object.fromEntries(
  Object.entries(fields).map(([key, { review: _, ...field }]) => [
    key,
    { ...field, default: field.default ?? true, ...(!WITHOUT_REVIEW.includes(key) && { review: true }) },
  ]),
)

/**
 * Ends with a full stop so that it can close a hint; the poll hint strips the stop to carry the
 * sentence on.
 */
const CONFIRM = '需在平台确认。'
/**
 * The 500 told to the user is the maxlength of the dialog's text inputs, so the two have to change
 * together.
 */
const limited = (text: string) => `${text}客户端最多 500 字。${CONFIRM}`
const hints: Record<string, string> = {
  visibility: '请选择可见范围。',
  allowDownload: '是否允许他人下载作品。',
  declaration: '请按作品实际情况选择声明。',
  collection: limited('请选择当前账号已有的合集。'),
  authorDeclaration: `请按内容实际情况选择声明。${CONFIRM}`,
  location: limited('请选择真实关联的地点。'),
  hotspot: limited('请选择可关联的热点。'),
  crossPost: limited('请选择已授权同步发布的账号。'),
  allowSameFrame: '是否允许他人拍同框。',
  showNearby: '是否展示在同城页。',
  pkCover: `是否开启 PK 封面。${CONFIRM}`,
  authorService: limited('请选择当前账号已开通的作者服务。'),
  activity: limited('请选择当前账号可参加的活动。'),
  link: limited('请填写当前账号支持挂载的链接。'),
  shootingTime: limited('请填写真实拍摄时间。'),
  shootingLocation: limited('请填写真实拍摄地点。'),
  repostSource: limited('请填写真实转载来源。'),
  audienceMode: `请选择可见范围，指定账号时须填写账号名单。${CONFIRM}`,
  originalStatement: `原创作品可勾选原创声明。${CONFIRM}`,
  groupChat: limited('请选择可关联的群聊。'),
  referenceNote: limited('请选择可引用的笔记。'),
  poll: `${CONFIRM.replace('。', '')}投票问题与选项。客户端最多 500 字。`,
  markedPeople: limited('请选择需要标记的地点或朋友。'),
  route: limited('请选择可关联的路线。'),
  audienceList: limited('请填写指定可见或不可见的账号。'),
  copyright: '请选择自制或转载，转载须填写来源。',
  partitionId: '请选择投稿分区；无选项时请刷新。',
  creationStatementId: '请按作品实际情况选择创作声明。',
  watermark: `是否添加平台水印。${CONFIRM}`,
  commercialPromotion: limited('请如实填写商业推广信息。'),
  dolby: `仅支持符合杜比音效规格的视频。${CONFIRM}`,
  hiRes: `仅支持符合 Hi-Res 规格的音频。${CONFIRM}`,
  allowComment: `是否允许评论。${CONFIRM}`,
  allowDanmaku: `是否允许弹幕。${CONFIRM}`,
  selectedComments: `是否开启精选评论。${CONFIRM}`,
  dynamicText: limited('请填写投稿时同步发布的动态内容。'),
  hideFromProfile: `是否在个人空间投稿列表中隐藏。${CONFIRM}`,
}

/**
 * Object.fromEntries widens the keys to string; the cast holds because platformIds supplies the
 * keys.
 */
const each = <T>(make: (id: PlatformId) => T) =>
  Object.fromEntries(platformIds.map(id => [id, make(id)])) as Record<PlatformId, T>
const keysOf = (id: PlatformId) => accountFields[id].split(' ')

export const platformCatalog = {
  platforms: each((id): CatalogPlatform => {
    // Of what remains in shared, only visibility is read, and only when no override exists.
    const { name, limits, cover, ...shared } = platformMetadata[id]
    return {
      name,
      limits,
      cover,
      visibility: visibility[id] ?? shared.visibility,
      declaration: declaration[id] ?? [''],
      accountFields: keysOf(id),
      fields: draftFields[id].split(' '),
    }
  }),
  fields: settings,
  automatedFields: {
    bilibili: 'watermark dolby hiRes allowComment allowDanmaku selectedComments dynamicText hideFromProfile'.split(' '),
  } as Partial<Record<PlatformId, string[]>>,
  hints: each(id => Object.fromEntries(keysOf(id).map(key => [key, hints[key]!]))),
}
