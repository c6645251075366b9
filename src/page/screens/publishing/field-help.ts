import { html, type TemplateResult } from 'lit-html'
import { sharedCopyLimits } from '../../../shared/publishing/copy.ts'
import { type ExtraSetting, fields } from '../../../shared/publishing/extra-settings.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { icon } from '../../kit/icon-runtime.ts'

// What a platform takes, said beside each field.

interface RuleOptions {
  /** How much fits into a field of text. */
  maxLength?: number
  /** The words were written by a model for all platforms at once. */
  sharedCopy?: boolean
}

const { title, tags, tagLength, combined } = sharedCopyLimits

const shared: Record<string, string> = {
  title: `主标题最多 ${title} 字，仅支持中文、英文、数字和空格；超过本平台限制时使用备用短标题。`,
  description: `使用共享纯文本描述，不含表情或格式标记；标题、描述与话题合计最多 ${combined} 字。`,
  tags: `1–${tags} 个不重复的话题，每个最多 ${tagLength} 字，仅支持中文、英文和数字，用空格分隔，无需输入 #。`,
}

const texts: Record<string, string> = {
  visibility: '请选择可见范围。',
  allowDownload: '是否允许他人下载作品。',
  copyright: '请选择自制或转载，转载须填写来源。',
  partitionId: '请选择投稿分区；无选项时请刷新。',
  creationStatementId: '请按作品实际情况选择创作声明。',
  source: '请填写真实转载来源，最多 200 字。',
  timing: '请选择立即发布或定时发布。',
  scheduleAt: '请选择晚于当前时间的发布时间。',
  defaultPublishTime: '格式 HH:mm，使用本地时间；日期需在平台确认。',
  authorDeclaration: '请按内容实际情况选择声明。',
  declaration: '请按作品实际情况选择声明。',
  audienceMode: '请选择可见范围，指定账号时须填写账号名单。',
  audienceList: '请填写指定可见或不可见的账号。',
  location: '请选择真实关联的地点。',
  shootingLocation: '请填写真实拍摄地点。',
  shootingTime: '请填写真实拍摄时间。',
  collection: '请选择当前账号已有的合集。',
  hotspot: '请选择可关联的热点。',
  link: '请填写当前账号支持挂载的链接。',
  activity: '请选择当前账号可参加的活动。',
  crossPost: '请选择已授权同步发布的账号。',
  allowSameFrame: '是否允许他人拍同框。',
  showNearby: '是否展示在同城页。',
  pkCover: '是否开启 PK 封面。',
  authorService: '请选择当前账号已开通的作者服务。',
  groupChat: '请选择可关联的群聊。',
  referenceNote: '请选择可引用的笔记。',
  poll: '需在平台确认投票问题与选项。',
  markedPeople: '请选择需要标记的地点或朋友。',
  route: '请选择可关联的路线。',
  repostSource: '请填写真实转载来源。',
  dolby: '仅支持符合杜比音效规格的视频。',
  hiRes: '仅支持符合 Hi-Res 规格的音频。',
  allowComment: '是否允许评论。',
  allowDanmaku: '是否允许弹幕。',
  selectedComments: '是否开启精选评论。',
  hideFromProfile: '是否在个人空间投稿列表中隐藏。',
  commercialPromotion: '请如实填写商业推广信息。',
  dynamicText: '请填写投稿时同步发布的动态内容。',
  watermark: '默认跟随平台。自制可选择添加或不添加水印，B站转载稿件不支持添加水印。',
  originalStatement: '默认按原创内容发布，可明确关闭；请确认拥有内容权利。与 AI 生成声明独立。',
}

/** These say by themselves that the platform has the last word. */
const SAYS_SO = ['defaultPublishTime', 'poll']

export function publishRule(key: string, platform: PlatformId, options: RuleOptions = {}): string {
  const { maxLength = 100, sharedCopy = false } = options
  if (sharedCopy && shared[key]) return shared[key]
  const copy = copyRules[key]?.(platform)
  if (copy) return copy
  const special = platformMetadata[platform].words.settings?.[key]?.help
  if (special) return special
  const { type, review } = fields[key as ExtraSetting] ?? {}
  const room = type === 'text' ? `客户端最多 ${maxLength} 字。` : ''
  const confirmed = review && !SAYS_SO.includes(key) ? '需在平台确认。' : ''
  return `${texts[key] ?? '请选择当前账号可用的选项。'}${room}${confirmed}`
}

const copyRules: Record<string, (platform: PlatformId) => string> = {
  title(platform) {
    const { limits, words } = platformMetadata[platform]
    const { title } = limits
    return words.plainTitle ? `短标题最多 ${title} 个字符，不支持表情、逗号及连续空格。` : `标题最多 ${title} 个字符。`
  },
  description(platform) {
    const { limits, words } = platformMetadata[platform]
    const { description, combined } = limits
    const parts = words.shows === 'everything' ? '标题、简介与话题' : '正文与话题'
    return `最多 ${description} 字。${combined ? `${parts}合计不超过 ${combined} 字。` : ''}`
  },
  tags(platform) {
    const { limits, words } = platformMetadata[platform]
    const { tags, tagLength } = limits
    const least = words.leastTopics ? `至少 ${words.leastTopics} 个，` : ''
    return `${least}最多 ${tags} 个${words.topics}，每个不超过 ${tagLength} 字。用空格分隔，无需输入 #。`
  },
}

export const helpButton = (rule: string, label: string): TemplateResult =>
  html`<button type="button" class="plain help" data-help=${rule} aria-expanded="false" aria-label="${label}规则说明">${icon('circle-question-mark')}</button>`
