import type { DraftContent } from './draft.ts'
import { withoutTopics } from './platform-settings.ts'
import { type PlatformId, platformMetadata } from './platforms.ts'
import { channelsTitleText } from './titles.ts'

// The texts of a post as they will stand on its platform. The publishers send what they are given here, and the user is
// shown it before.

type Words = Pick<DraftContent, 'title' | 'description' | 'tags'>

const lines = (...parts: string[]) => parts.filter(Boolean).join('\n')
const marked = (topics: string[]) => topics.map(topic => `#${topic}`)
const unique = (tags: string[]) => [...new Set(tags)]

/** One paragraph without topics: these come from the draft's own list. */
const paragraph = (description: string) => withoutTopics(description).replace(/\s+/g, ' ').trim()

export const douyinTopics = ({ tags }: Words): string[] => unique(tags)
export const douyinBody = ({ description }: Words): string => paragraph(description)
export const douyinText = (words: Words): string =>
  [douyinBody(words), ...marked(douyinTopics(words))].filter(Boolean).join(' ')

/** The one text of a post on 快手, as it is typed into the form. */
export const kuaishouFormText = ({ title, description, tags }: Words): string =>
  lines(title, description, marked(tags).join(' '))

/** The same as the services take it: topics stand at its end only, and each has a blank before it. */
export function kuaishouText({ title, description, tags }: Words): string {
  const topics = marked(unique(tags).slice(0, platformMetadata.kuaishou.limits.tags))
  return lines(title, paragraph(description), topics.join(' ')).replace(/(\S)#/g, '$1 #')
}

/** 快手's services post for everybody, and declare nothing. */
export const kuaishouNeedsForm = ({ settings: { visibility, declaration } }: Pick<DraftContent, 'settings'>): boolean =>
  (!!visibility && visibility !== 'public') || !!declaration

/** 视频号's short title, which holds letters, digits and few signs. */
export const channelsTitle = ({ title }: Words): string => channelsTitleText(title)

/** The one text that stands with the video: its topics are words in it. */
export const channelsText = ({ title, description, tags }: Words): string =>
  lines(description || title, marked(tags).join(' '))

/** The description without a last paragraph that only repeats the topics. */
export function xiaohongshuBody({ description, tags }: Words): string {
  const repeated = /(?:^|\n)\s*(?:#[^#\s]+\s*)+$/.exec(description)
  const topics = repeated?.[0].match(/[^#\s]+/g) ?? []
  const isRepetition = repeated && topics.every(topic => tags.includes(topic))
  return isRepetition ? description.slice(0, repeated.index).trimEnd() : description
}
export const xiaohongshuText = (words: Words): string => lines(xiaohongshuBody(words), ...marked(words.tags))

const texts: Record<PlatformId, (draft: DraftContent, byForm: boolean) => string> = {
  douyin: douyinText,
  kuaishou: (draft, byForm) => (byForm || kuaishouNeedsForm(draft) ? kuaishouFormText : kuaishouText)(draft),
  channels: channelsText,
  xiaohongshu: xiaohongshuText,
  bilibili: ({ description, tags }) => lines(description, marked(tags).join(' ')),
}

/** What stands there besides a title. `byForm` when it goes through the platform's form, which may take it otherwise. */
export const postText = (platform: PlatformId, draft: DraftContent, { byForm = false } = {}): string =>
  texts[platform](draft, byForm)
