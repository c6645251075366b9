/*
 * Tells why a platform would refuse a title, description and topics. Limits and word rules come
 * from `platformMetadata`, so one function serves whichever platform is asked about, and it
 * gathers the messages instead of stopping at the first. The combined limit is measured on the
 * text that `shownTexts` puts together, picked through `words.shows`.
 */
import { combinedText, topicLine } from './copy.ts'
import type { PlatformWords } from './platforms/spec.ts'
import { type PlatformId, platformMetadata } from './platforms.ts'
import { channelsIssues } from './titles.ts'

export interface Content {
  title: string
  description: string
  tags: string[]
}

/** Why a platform wouldn't take these words; none when it does. */
export function platformContentIssues(platform: PlatformId, content: Content): string[] {
  const { name, limits, words } = platformMetadata[platform]
  const { title, description, tags } = content
  const issues: string[] = []
  if (!title.trim() || title.length > limits.title) issues.push(`${name}标题需为 1–${limits.title} 字`)
  if (words.plainTitle) issues.push(...channelsIssues(title))
  if (description.length > limits.description) issues.push(`${name}简介最多 ${limits.description} 字`)
  // An empty tag fails here as well: `''` is falsy, which `every` takes for a no.
  const isTopic = (tag: string) => tag && tag.length <= limits.tagLength && !words.separator.test(tag)
  if (tags.length > limits.tags || !tags.every(isTopic))
    issues.push(`${name}最多 ${limits.tags} 个话题，每个最多 ${limits.tagLength} 字`)
  const { leastTopics, topics } = words
  if (tags.length < leastTopics) issues.push(`${name}需填写至少 ${leastTopics} 个${topics}`)
  if (limits.combined && shownTexts[words.shows](content).length > limits.combined)
    issues.push(`${name}正文和话题合计最多 ${limits.combined} 字`)
  return issues
}

/** What a platform shows as one text. */
const shownTexts: Record<PlatformWords['shows'], (content: Content) => string> = {
  everything: ({ title, description, tags }) => combinedText(title, description, tags),
  // Without a description the title stands in: title `T` with tags `a` and `b` gives `T`, a line
  // break and `#a #b`, 7 characters.
  description: ({ title, description, tags }) => [description || title, topicLine(tags)].filter(Boolean).join('\n'),
  lines: ({ description, tags }) => [description, ...tags.map(tag => `#${tag}`)].filter(Boolean).join('\n'),
}
