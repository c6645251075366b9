import { combinedText, topicLine } from './copy.ts'
import { type PlatformId, platformMetadata } from './platforms.ts'
import { channelsIssues } from './titles.ts'

export interface Content {
  title: string
  description: string
  tags: string[]
}

/** Why a platform wouldn't take these words; none when it does. */
export function platformContentIssues(platform: PlatformId, content: Content): string[] {
  const { name, limits } = platformMetadata[platform]
  const { title, description, tags } = content
  const issues: string[] = []
  if (!title.trim() || title.length > limits.title) issues.push(`${name}标题需为 1–${limits.title} 字`)
  if (platform === 'channels') issues.push(...channelsIssues(title))
  if (description.length > limits.description) issues.push(`${name}简介最多 ${limits.description} 字`)
  const separator = platform === 'bilibili' ? /[#\s,，]/ : /[#\s]/
  const isTopic = (tag: string) => tag && tag.length <= limits.tagLength && !separator.test(tag)
  if (tags.length > limits.tags || !tags.every(isTopic))
    issues.push(`${name}最多 ${limits.tags} 个话题，每个最多 ${limits.tagLength} 字`)
  if (platform === 'bilibili' && !tags.length) issues.push('B站需填写至少 1 个标签')
  if (limits.combined && publishedText(platform, content).length > limits.combined)
    issues.push(`${name}正文和话题合计最多 ${limits.combined} 字`)
  return issues
}

/** What the platform shows as one text. */
function publishedText(platform: PlatformId, { title, description, tags }: Content): string {
  if (platform === 'channels') return [description || title, topicLine(tags)].filter(Boolean).join('\n')
  if (platform === 'xiaohongshu') return [description, ...tags.map(tag => `#${tag}`)].filter(Boolean).join('\n')
  return combinedText(title, description, tags)
}
