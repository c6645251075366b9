import { readFileSync } from 'node:fs'
import shipped from '../../../../config/platforms.json' with { type: 'json' }
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { PlatformSite } from './publish-run.ts'

/**
 * The platforms' hosts, and how publishing goes about it: which of them may take posts through their pages' own
 * services, and how many times as fast as a clock its waits are. Development replaces the shipped file as a whole, and
 * with it the way into the network: then no platform can be reached.
 */
export type PlatformSettings = typeof shipped & { browserArguments?: string[] }

export const readPlatformSettings = (file: string | undefined): PlatformSettings =>
  file ? JSON.parse(readFileSync(file, 'utf8')) : shipped

export function siteOf(settings: PlatformSettings, platform: PlatformId): PlatformSite {
  const { hosts, domain } = settings[platform]
  return {
    origin: `https://${hosts.creator}`,
    domain,
    apiEnabled: settings.publishing[`${platformMetadata[platform].records.prefix}ApiEnabled`],
  }
}
