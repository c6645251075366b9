import * as extra from './extra-settings.ts'

// The platforms: what they are called, how much text they take, and which settings.

/** In the order of every list and loop. */
export const platformIds = ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const
export type PlatformId = (typeof platformIds)[number]

/** Lengths in UTF-16 units, as the platforms count. */
export interface PlatformLimits {
  title: number
  description: number
  tags: number
  tagLength: number
  combined: number | null // of all that the platform shows as one text
}

interface Declared {
  name: string
  limits: PlatformLimits
  /** Settings that a publication can have there. */
  fields: string[]
  /** Those of them that an account can have for all its publications. */
  accountFields: string[]
  visibility: string[]
  declaration: string[]
  cover: 'portrait+landscape' | 'video-ratio' | 'portrait' | 'landscape'
  defaults: Record<string, extra.SettingValue>
}

export interface PlatformSpec extends Declared {
  /** What the words and settings of one platform may change. */
  supportedFields: string[]
  /** What can still be chosen. */
  editableFields: string[]
  editableDeclaration: string[]
  /** What an account's settings may hold: chosen earlier, some of it can only be cleared. */
  storedAccountFields: string[]
  unsupportedAccountFields: string[]
  /** What the platform doesn't know: there only to clear what the work says for all. */
  legacyFields: string[]
}

const limits = (title: number, description: number, tags: number, tagLength: number, combined: number | null) => ({
  title,
  description,
  tags,
  tagLength,
  combined,
})

const declared: Record<PlatformId, Declared> = {
  douyin: {
    name: '抖音',
    limits: limits(30, 1000, 5, 30, 1000),
    fields: ['visibility', 'allowDownload', 'scheduleAt', 'declaration', 'location', 'collection', 'hotspot'],
    accountFields: ['visibility', 'allowDownload', 'declaration', 'collection'],
    visibility: ['public', 'friends', 'private'],
    declaration: ['', 'original', 'ai'],
    cover: 'portrait+landscape',
    defaults: {},
  },
  kuaishou: {
    name: '快手',
    limits: limits(30, 500, 4, 30, 500),
    fields: ['visibility', 'allowDownload', 'declaration'],
    accountFields: ['visibility', 'allowDownload', 'declaration'],
    visibility: ['public', 'friends', 'private'],
    declaration: ['', 'ai'],
    cover: 'video-ratio',
    defaults: {},
  },
  channels: {
    name: '视频号',
    limits: limits(16, 1000, 10, 30, 1000),
    fields: ['declaration'],
    accountFields: ['declaration'],
    visibility: ['public'],
    declaration: ['', 'ai'],
    cover: 'portrait',
    defaults: { originalStatement: false, declaration: '', visibility: 'public', allowDownload: true },
  },
  xiaohongshu: {
    name: '小红书',
    limits: limits(20, 1000, 10, 30, 1000),
    fields: ['visibility', 'declaration'],
    accountFields: ['visibility', 'declaration'],
    visibility: ['public', 'private', 'friends'],
    declaration: ['', 'ai'],
    cover: 'video-ratio',
    defaults: {
      originalStatement: false,
      allowComment: true,
      declaration: 'ai',
      visibility: 'public',
      allowDownload: true,
    },
  },
  bilibili: {
    name: 'B站',
    limits: limits(80, 2000, 10, 20, null),
    fields: ['visibility', 'copyright', 'partitionId', 'source', 'creationStatementId'],
    accountFields: ['visibility', 'copyright', 'partitionId', 'creationStatementId'],
    visibility: ['public', 'private'],
    declaration: [''],
    cover: 'landscape',
    defaults: {},
  },
}

/** Accepted once, and in stored drafts still; no publisher sets them. */
const retired = ['location', 'collection', 'hotspot']
const common = ['visibility', 'allowDownload', 'declaration', ...retired]
const unique = (...keys: string[]) => [...new Set(keys)]
const without = (keys: string[], left: string[]) => keys.filter(key => !left.includes(key))

function complete(platform: PlatformId): PlatformSpec {
  const spec = declared[platform]
  const automated = extra.automatedFields[platform]
  const fields = unique(...spec.fields, 'scheduleAt')
  const supportedFields = unique(...fields, ...automated)
  const accountFields = unique(...without(spec.accountFields, retired), ...automated)
  const storedAccountFields = unique(...spec.accountFields, ...extra.platforms[platform])
  return {
    ...spec,
    fields,
    accountFields,
    supportedFields,
    editableFields: without(supportedFields, retired),
    editableDeclaration: without(spec.declaration, platform === 'douyin' ? ['original'] : []),
    storedAccountFields,
    unsupportedAccountFields: without(storedAccountFields, accountFields),
    legacyFields: without(unique(...Object.keys(extra.fields), ...common), supportedFields),
  }
}

export const platformMetadata = Object.fromEntries(platformIds.map(id => [id, complete(id)])) as Record<
  PlatformId,
  PlatformSpec
>

/** No title of any platform is longer, so none is kept that is. */
export const MAIN_TITLE_LIMIT = Math.max(...platformIds.map(id => platformMetadata[id].limits.title))

export const isPlatform = (id: unknown): id is PlatformId => platformIds.includes(id as PlatformId)

const visibilities: Record<string, string> = { public: '公开', friends: '好友可见', private: '仅自己' }

/** Who sees a post, in the platform's own words. */
export const visibilityName = (platform: PlatformId, value: string): string =>
  platform === 'xiaohongshu' && value === 'friends' ? '互关好友可见' : (visibilities[value] ?? '公开')
