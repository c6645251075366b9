import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { kuaishouFormText } from '../../../shared/publishing/post-text.ts'

// What 快手 takes of a draft. The same rules are asked before anything is opened, and in the page before it sends.

const { tags: mostTopics, combined } = platformMetadata.kuaishou.limits
export const longestCaption = combined!

/** A text of the page as it compares with one of ours. */
export const plainText = (text: string): string =>
  text
    .replace(/[\u200b\ufeff]/g, '')
    .replace(/\s+/g, ' ')
    .trim()

const byHand = { location: '位置', collection: '合集', hotspot: '热点' } as const

/** Why a draft can't be posted by itself. */
export function draftIssues(draft: DraftContent): string[] {
  const { settings, tags, chapters } = draft
  const others = Object.entries(byHand).filter(([name]) => settings[name as keyof typeof byHand])
  const issues = [
    kuaishouFormText(draft).length > longestCaption && '快手标题、简介和话题合计最多 500 字，请缩短发布内容',
    tags.length > mostTopics && '快手最多添加 4 个话题，请调整后再发布',
    chapters.length > 0 && '视频章节需要在快手窗口手动核对，暂不能自动发布',
    settings.declaration === 'original' && '快手没有对应的原创声明选项，请调整星鹿的发布声明',
    ...others.map(([, label]) => `${label}需要在快手窗口手动确认，暂不能自动发布`),
  ]
  return issues.filter(issue => issue !== false)
}
