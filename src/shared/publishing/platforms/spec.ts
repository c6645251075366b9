import type { ExtraSetting, SettingValue } from '../settings.ts'

// What has to be said of a platform. Everybody asks its record, nobody for its name.

/** Lengths in UTF-16 units, as the platforms count. */
export interface PlatformLimits {
  title: number
  description: number
  tags: number
  tagLength: number
  combined: number | null // of all that the platform shows as one text
}

export interface PlatformRecord {
  name: string
  /** What it calls itself, where there is room. */
  fullName: string
  limits: PlatformLimits
  words: PlatformWords
  /** Settings that a publication can have there. */
  fields: string[]
  /** Those of them that an account can have for all its publications. */
  accountFields: string[]
  visibility: string[]
  declaration: string[]
  cover: 'portrait+landscape' | 'video-ratio' | 'portrait' | 'landscape'
  defaults: Record<string, SettingValue>
  /** All that its own page offers beyond the settings that platforms share, and what our publisher sets of it. */
  offers: readonly ExtraSetting[]
  automated: readonly ExtraSetting[]
  /** What its page lets authors say of a work. */
  statements: readonly string[]
  /** Values of shared settings that it takes; stored drafts may hold others, which the user has to clear. */
  takes: Partial<Record<'visibility' | 'allowDownload' | 'declaration', SettingValue[]>>
  /** How long before its time it takes a work; without this, any time to come. */
  schedule?: { minHours: number; maxDays: number }

  records: RecordNames
  /** Where the user looks before a post goes out: at the form, or at the page that its services have filled. */
  looksAt: 'form' | 'filled-page'
}

/** What a delivery's records are called there; stored files rely on these names. */
export interface RecordNames {
  /** Begins those of its own services. */
  prefix: 'douyin' | 'kuaishou' | 'channels' | 'creator'
  /** The last step, if its name is another one. */
  stage?: string
  /** The id by which the platform tells one attempt to post from the next. */
  attempt?: string
  /** What a click on the form leaves, and the cover that was saved there. */
  click?: string
  coverCheck?: string
}

/** How it speaks of texts and topics, and what it does with them. */
export interface PlatformWords {
  /** What it shows as one text: title, description and topics, or no title, with the topics in one line or in lines. */
  shows: 'everything' | 'description' | 'lines'
  topics: '话题' | '标签'
  leastTopics: number
  /** Ends a topic. */
  separator: RegExp
  description: '作品简介' | '视频描述'
  /** Takes a work's own topics, never others, and shows none within the description. */
  topicsOfWork?: true
  /** Its titles hold letters, digits and few signs. */
  plainTitle?: true
  /** While words are typed, all of them are counted as one text. */
  countsAll?: true
  /** Names of who may see a post, where they are its own. */
  visibility?: Record<string, string>
  /** What a setting is called, what can be chosen and what is said of it, where that is its own. */
  settings?: Partial<Record<string, SettingWords>>
}

export interface SettingWords {
  label?: string
  choices?: readonly (readonly [value: SettingValue, name: string])[]
  help?: string
}

/** Whether it files posts under partitions, which an account is offered. */
export const hasPartitions = ({ fields }: Pick<PlatformRecord, 'fields'>): boolean => fields.includes('partitionId')
