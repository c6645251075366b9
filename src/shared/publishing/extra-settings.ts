import { declared, type PlatformId, platformIds } from './platforms/declared.ts'
import type { PlatformRecord } from './platforms/spec.ts'
import {
  type Choice,
  type ExtraSetting,
  extraSettings,
  retired,
  type Setting,
  type SettingValue,
  settings,
  usualValue,
} from './settings.ts'

// What the platforms' own pages offer beyond the settings that all of them share, and which of it is set by hand only.

/** A setting as the page is told of it. */
export interface PublishSettingField {
  label: string
  type: Setting['type']
  /** Counts as not set. */
  default?: SettingValue
  options?: readonly Choice[]
  optionsByPlatform?: Partial<Record<PlatformId, readonly Choice[] | undefined>>
  /** Only a person can set it, on the platform's page. */
  review: boolean
}

function byPlatform<Value>(read: (record: PlatformRecord) => Value): Record<PlatformId, Value> {
  return Object.fromEntries(platformIds.map(id => [id, read(declared[id])])) as Record<PlatformId, Value>
}

const statementsOf = (values: readonly string[]) =>
  extraSettings.authorDeclaration.choices!.filter(([value]) => values.includes(String(value)))

/** What each platform's page offers. */
export const offers = byPlatform(({ offers }) => offers)
/** What a publisher sets by itself, on any of them. */
const automated = new Set<string>(platformIds.flatMap(id => declared[id].automated))

export const fields = Object.fromEntries(
  Object.entries(extraSettings).map(([key, { label, type, usual, choices }]) => [
    key,
    {
      label,
      type,
      default: usual,
      options: choices,
      review: !automated.has(key),
      ...(key === 'authorDeclaration' && {
        optionsByPlatform: byPlatform(({ statements }) => (statements.length ? statementsOf(statements) : undefined)),
      }),
    },
  ]),
) as Record<ExtraSetting, PublishSettingField>

type Settings = Readonly<Record<string, unknown>>

/** The settings of a platform's page among others, checked and trimmed. */
export function checkedExtraDefaults(platform: PlatformId, input: Settings = {}): Record<string, SettingValue> {
  const checked: Record<string, SettingValue> = {}
  for (const key of offers[platform]) {
    if (!(key in input)) continue
    const value = input[key]
    if (!fits(fields[key], platform, value)) throw new Error(`${fields[key].label}无效`)
    checked[key] = typeof value === 'string' ? value.trim() : value
  }
  return checked
}

function fits(field: PublishSettingField, platform: PlatformId, value: unknown): value is SettingValue {
  if (field.type === 'boolean') return typeof value === 'boolean'
  if (typeof value !== 'string' || value.length > 500) return false
  if (field.type === 'time' && value && !isTimeOfDay(value)) return false
  const options = field.optionsByPlatform?.[platform] ?? field.options
  return !options || options.some(([option]) => option === value)
}

export const isTimeOfDay = (value: string): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(value)

/** A stored setting that publishing can't carry out, and the value that clears it. */
export interface UnsupportedSetting {
  key: string
  label: string
  default: SettingValue
}

const unsupported = (key: string): UnsupportedSetting => ({
  key,
  label: settings[key]!.name ?? settings[key]!.label,
  default: usualValue(key),
})

export function unsupportedSettings(platform: PlatformId, chosen: Settings = {}): UnsupportedSetting[] {
  const { takes, visibility, offers, automated } = declared[platform]
  const isSet = (value: unknown) => value !== undefined && value !== null && value !== ''
  const candidates = new Set<ExtraSetting>([...offers, ...retired])
  for (const key of automated) candidates.delete(key)
  if (visibility.includes(String(chosen.audienceMode))) candidates.delete('audienceMode')
  const rows: UnsupportedSetting[] = [...candidates]
    .filter(key => isSet(chosen[key]) && chosen[key] !== settings[key]!.usual)
    .map(unsupported)
  for (const key of ['visibility', 'allowDownload', 'declaration'] as const)
    if (isSet(chosen[key]) && takes[key]?.includes(chosen[key] as SettingValue) === false) rows.push(unsupported(key))
  return rows
}
