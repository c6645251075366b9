import { html, type TemplateResult } from 'lit-html'
import { sharedCopyLimits } from '../../../shared/publishing/copy.ts'
import { fields } from '../../../shared/publishing/extra-settings.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { type ExtraSetting, settings } from '../../../shared/publishing/settings.ts'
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
  return `${settings[key]?.help ?? '请选择当前账号可用的选项。'}${room}${confirmed}`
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
