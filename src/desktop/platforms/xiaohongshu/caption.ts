import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { xiaohongshuText } from '../../../shared/publishing/post-text.ts'

// The text under a note: what the user wrote, then a line for each topic. Asked before anything is opened and in the page.

type Words = Pick<DraftContent, 'title' | 'description' | 'tags'>

const plain = (text: string): string => text.replaceAll('[话题]#', '').replaceAll('#', ' #').replace(/\s+/g, ' ').trim()

/** The page's editor may part a sentence where a topic is put in. */
const joined = (text: string): string => plain(text).replace(/(?<=\p{Script=Han})\s(?=\p{Script=Han})/gu, '')

export interface ShownWords {
  title: string
  description: string
  topics: string[]
}

export const hasWords = (shown: ShownWords, draft: Words): boolean =>
  plain(shown.title) === plain(draft.title) &&
  joined(shown.description) === joined(xiaohongshuText(draft)) &&
  draft.tags.every(tag => shown.topics.includes(tag))
