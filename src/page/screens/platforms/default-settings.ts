import type { AccountPublishDefaults, BilibiliCatalog, BilibiliPermission } from '../../../shared/publishing/account.ts'
import { type PlatformId, platformMetadata, visibilityName } from '../../../shared/publishing/platforms.ts'
import { NO_STATEMENT, nameOfChoice, type SettingValue, settings } from '../../../shared/publishing/settings.ts'

// What an account's publications start from: the values, what can be chosen for each, and what a platform won't take.

/** What holds as long as nobody has chosen anything else. */
export function startingValues(platform: PlatformId, saved: AccountPublishDefaults = {}): AccountPublishDefaults {
  const { storedAccountFields, offers, defaults, visibility: visibilities } = platformMetadata[platform]
  const { visibility, audienceMode } = saved
  const known = offers.includes('audienceMode') && visibilities.includes(String(audienceMode))
  return {
    ...Object.fromEntries(storedAccountFields.map(key => [key, settings[key]?.usual])),
    ...defaults,
    ...saved,
    ...(known && !visibility && { visibility: audienceMode }),
  }
}

/** With what was chosen earlier and is no longer shown: nothing gets lost when something else is changed. */
export const savedValues = (platform: PlatformId, values: AccountPublishDefaults): AccountPublishDefaults =>
  Object.fromEntries(
    platformMetadata[platform].storedAccountFields
      .filter(key => values[key] !== undefined)
      .map(key => [key, values[key]]),
  )

export const settingLabel = (platform: PlatformId, key: string): string =>
  platformMetadata[platform].words.settings?.[key]?.label ?? settings[key]?.label ?? key

type Option = readonly [value: SettingValue | undefined, name: string]

const fromLists = (catalogs: BilibiliCatalog[], list: 'partitions' | 'statements'): Option[] => [
  ...new Map(
    catalogs
      .flatMap(catalog => catalog[list])
      .map(({ id, name, parentName }) => [String(id), [parentName, name].filter(Boolean).join(' / ')]),
  ),
]

/** What is chosen from here; every other setting brings its own choices. */
const lists: Record<string, (platform: PlatformId, catalogs: BilibiliCatalog[]) => Option[] | undefined> = {
  visibility: platform => platformMetadata[platform].visibility.map(value => [value, visibilityName(platform, value)]),
  declaration: platform =>
    platformMetadata[platform].editableDeclaration.map(value => [value, nameOfChoice('declaration', value)!]),
  partitionId: (_, catalogs) => [['', '请选择'], ...fromLists(catalogs, 'partitions')],
  creationStatementId: (_, catalogs) => [
    [NO_STATEMENT, '不添加声明'],
    ...fromLists(catalogs, 'statements').filter(([id]) => id !== NO_STATEMENT),
  ],
  watermark: () => [
    [undefined, '跟随平台'],
    [true, '添加水印'],
    [false, '不添加水印'],
  ],
}

/** 哔哩哔哩 grants these choices to some accounts only. */
const granted: Record<string, [value: SettingValue, permission: BilibiliPermission]> = {
  visibility: ['private', 'privateVisibility'],
  allowComment: [false, 'allowComment'],
  allowDanmaku: [false, 'allowDanmaku'],
  selectedComments: [true, 'selectedComments'],
  dolby: [true, 'dolby'],
  hiRes: [true, 'hiRes'],
}

/** Whether all these accounts have it; nothing while that isn't known of each. */
export function isGranted(permission: BilibiliPermission, catalogs: BilibiliCatalog[]): boolean | undefined {
  const told = catalogs.map(({ permissions }) => permissions?.[permission])
  if (told.includes(false)) return false
  return told.length > 0 && told.every(Boolean) ? true : undefined
}

/** Is there something that can't be chosen only because nobody has asked the platform? */
export const isUnsure = (catalogs: BilibiliCatalog[]): boolean =>
  Object.values(granted).some(([, permission]) => isGranted(permission, catalogs) === undefined)

/** A reposted video can't have a mark of its own. */
export const repostsWithMark = ({ copyright, watermark }: AccountPublishDefaults): boolean =>
  copyright === 'repost' && watermark === true

export interface SettingChoice {
  /** Names the value in a list. */
  id: string
  name: string
  value: unknown
  disabled: boolean
}

const idOf = (value: unknown) => String(value ?? '')

/** What a setting can be; nothing for one that is written. */
export function settingChoices(
  platform: PlatformId,
  key: string,
  values: AccountPublishDefaults,
  catalogs: BilibiliCatalog[],
): SettingChoice[] | undefined {
  const options: readonly Option[] | undefined =
    platformMetadata[platform].words.settings?.[key]?.choices ??
    lists[key]?.(platform, catalogs) ??
    settings[key]?.choices
  if (!options) return undefined
  const [value, permission] = (platformMetadata[platform].hasPartitions && granted[key]) || []
  const isShut = (option: unknown) =>
    (permission !== undefined && option === value && !isGranted(permission, catalogs)) ||
    (key === 'watermark' && repostsWithMark({ ...values, watermark: option }))
  const choices = options.map(([value, name]) => ({ id: idOf(value), name, value, disabled: isShut(value) }))
  const chosen = idOf(values[key])
  return choices.some(({ id }) => id === chosen)
    ? choices
    : [{ id: chosen, name: '原设置（暂不支持）', value: values[key], disabled: true }, ...choices]
}
