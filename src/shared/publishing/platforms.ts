import { declared, type PlatformId, platformIds } from './platforms/declared.ts'
import { hasPartitions, type PlatformLimits, type PlatformRecord } from './platforms/spec.ts'
import { extraSettings, nameOfChoice, retired } from './settings.ts'

// The platforms as everybody asks for them: what each says of itself in its record, and what follows from that.

export { type PlatformId, type PlatformLimits, platformIds }

export interface PlatformSpec extends PlatformRecord {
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
  /** It files posts under partitions, of which each account has its own. */
  hasPartitions: boolean
}

const common = ['visibility', 'allowDownload', 'declaration', ...retired]
const unique = (...keys: string[]) => [...new Set(keys)]
const without = (keys: string[], left: string[]) => keys.filter(key => !left.includes(key))

function complete(platform: PlatformId): PlatformSpec {
  const spec = declared[platform]
  const { automated } = spec
  const fields = unique(...spec.fields, 'scheduleAt')
  const supportedFields = unique(...fields, ...automated)
  const accountFields = unique(...without(spec.accountFields, retired), ...automated)
  const storedAccountFields = unique(...spec.accountFields, ...spec.offers)
  return {
    ...spec,
    fields,
    accountFields,
    supportedFields,
    editableFields: without(supportedFields, retired),
    editableDeclaration: spec.declaration.filter(value => spec.takes.declaration?.includes(value) ?? true),
    storedAccountFields,
    unsupportedAccountFields: without(storedAccountFields, accountFields),
    legacyFields: without(unique(...Object.keys(extraSettings), ...common), supportedFields),
    hasPartitions: hasPartitions(spec),
  }
}

export const platformMetadata = Object.fromEntries(platformIds.map(id => [id, complete(id)])) as Record<
  PlatformId,
  PlatformSpec
>

/** No title of any platform is longer, so none is kept that is. */
export const MAIN_TITLE_LIMIT = Math.max(...platformIds.map(id => platformMetadata[id].limits.title))

export const isPlatform = (id: unknown): id is PlatformId => platformIds.includes(id as PlatformId)

/** Who sees a post, in the platform's own words. */
export const visibilityName = (platform: PlatformId, value: string): string =>
  platformMetadata[platform].words.visibility?.[value] ?? nameOfChoice('visibility', value) ?? '公开'
