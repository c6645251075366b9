import type { DraftContent } from '../../../shared/publishing/draft.ts'

// The text under a note: what the user wrote, then a line for each topic. Asked before anything is opened and in the page.

type Words = Pick<DraftContent, 'title' | 'description' | 'tags'>

/** The description without a last paragraph that only repeats the topics. */
export function bodyOf({ description, tags }: Words): string {
  const repeated = /(?:^|\n)\s*(?:#[^#\s]+\s*)+$/.exec(description)
  const topics = repeated?.[0].match(/[^#\s]+/g) ?? []
  const isRepetition = repeated && topics.every(topic => tags.includes(topic))
  return isRepetition ? description.slice(0, repeated.index).trimEnd() : description
}

export const captionOf = (draft: Words): string =>
  [bodyOf(draft), ...draft.tags.map(tag => `#${tag}`)].filter(Boolean).join('\n')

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
  joined(shown.description) === joined(captionOf(draft)) &&
  draft.tags.every(tag => shown.topics.includes(tag))
