import type { PlatformAccount } from './account.ts'
import type { BilibiliPostSettings, DraftContent, PublishSettings } from './draft.ts'
import {
  type BilibiliOption,
  bilibiliOptions,
  checkedAccountPublishDefaults,
  withoutTopics,
} from './platform-settings.ts'
import { type PlatformId, platformMetadata } from './platforms.ts'
import * as schedule from './schedule.ts'
import { retired, usualValue } from './settings.ts'
import { resolveTitle } from './titles.ts'

// What one platform gets of a work. The page shows and checks just the draft that a delivery will be made of.

/** A draft whose words and settings are those of one platform. */
export interface PlatformDraft extends DraftContent {
  titleIssues?: string[]
}

/** What every draft says, whatever platform it is for. */
const always = ['visibility', 'allowDownload', 'scheduleAt', 'declaration', ...retired]
const usualSettings = Object.fromEntries(always.map(key => [key, usualValue(key)]))

export function resolvePlatformDraft(draft: DraftContent, platform: PlatformId): PlatformDraft {
  const row = draft.settings.platforms?.[platform] ?? {}
  const described = row.description ?? draft.description
  const { topicsOfWork } = platformMetadata[platform].words
  const choice = resolveTitle(platform, {
    title: row.title ?? draft.title,
    shortTitle: draft.shortTitle,
    source: row.title === undefined ? 'common' : 'platform',
  })
  return structuredClone({
    ...draft,
    title: choice.title,
    titleSource: choice.titleSource,
    usedShortTitle: choice.usedShortTitle,
    titleIssues: choice.issues,
    description: topicsOfWork ? withoutTopics(described) : described,
    tags: topicsOfWork ? draft.tags : (row.tags ?? draft.tags),
    settings: settingsOf(draft.settings, platform),
  })
}

function settingsOf(work: PublishSettings, platform: PlatformId): PublishSettings {
  const { defaults, supportedFields, legacyFields, hasPartitions } = platformMetadata[platform]
  const { platforms, bilibili, ...common } = work
  const row = platforms?.[platform] ?? {}
  const settings: Record<string, unknown> = { ...usualSettings, ...defaults, ...common }
  for (const key of supportedFields)
    if (key in row && !bilibiliOptions.includes(key as BilibiliOption)) settings[key] = row[key]
  for (const key of legacyFields) {
    if (!(key in row)) continue
    if (key in usualSettings) settings[key] = row[key]
    else delete settings[key] // in a row it can only say that the work's own value doesn't count
  }
  settings.scheduleAt = schedule.resolve(work).scheduleAt
  if (hasPartitions) settings.bilibili = postSettings({ ...bilibili, ...chosenOptions(row) })
  return settings as PublishSettings
}

const chosenOptions = (row: Record<string, unknown>): Partial<BilibiliPostSettings> =>
  Object.fromEntries(bilibiliOptions.filter(key => key in row).map(key => [key, row[key]]))

const postSettings = (options: Partial<BilibiliPostSettings>): BilibiliPostSettings =>
  Object.fromEntries(bilibiliOptions.map(key => [key, options[key] || usualValue(key)] as unknown[]))

/** The same for one account: what it is set to holds for all its publications, whatever a work says. */
export function resolveAccountPlatformDraft(
  draft: DraftContent,
  { platform, publishDefaults }: Pick<PlatformAccount, 'platform' | 'publishDefaults'>,
): PlatformDraft {
  const resolved = resolvePlatformDraft(draft, platform)
  if (!publishDefaults) return resolved
  const { settings } = resolved
  for (const [key, value] of Object.entries(checkedAccountPublishDefaults(platform, publishDefaults)))
    if (bilibiliOptions.includes(key as BilibiliOption)) Object.assign(settings.bilibili, { [key]: value })
    else settings[key] = value
  return resolved
}
