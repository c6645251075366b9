import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { douyinTopics } from '../../../shared/publishing/post-text.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'

// What 抖音 takes of a draft. The same rules are asked before anything is opened, and in the page before it sends.

export const mostTopics = platformMetadata.douyin.limits.tags

export const visibilityTypes = { public: 0, private: 1, friends: 2 }

/** Why a draft can't go through the page's own services. */
export function apiDraftIssues(draft: DraftContent): string[] {
  const { location, collection, hotspot, scheduleAt, declaration, visibility } = draft.settings
  const missing = Object.entries({ location, collection, hotspot }).filter(([, value]) => value)
  const issues = [
    douyinTopics(draft).length > mostTopics && `抖音最多添加${mostTopics}个话题`,
    draft.chapters.length > 0 && '接口发布暂不支持章节',
    ...missing.map(([name]) => `接口发布暂不支持${name}`),
    ...schedule.issues('douyin', scheduleAt),
    !!declaration && declaration !== 'ai' && '此声明不对应抖音当前的发布选项，请清除旧声明后重新选择',
    !!visibility && !(visibility in visibilityTypes) && '抖音可见范围无效，请重新选择',
  ]
  return issues.filter(issue => issue !== false)
}
