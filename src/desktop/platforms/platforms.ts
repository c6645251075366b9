import type { PlatformId } from '../../shared/publishing/platforms.ts'
import { bilibili } from './bilibili/index.ts'
import { channels } from './channels/index.ts'
import { douyin } from './douyin/index.ts'
import type { Platform } from './engine/platform.ts'
import type { PlatformSettings } from './engine/settings.ts'
import { kuaishou } from './kuaishou/index.ts'
import { xiaohongshu } from './xiaohongshu/index.ts'

export const platforms: Record<PlatformId, Platform> = { douyin, kuaishou, channels, xiaohongshu, bilibili }

/** An address that an account's login may be shown to. */
export function isTrusted(settings: PlatformSettings, platform: PlatformId, address: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, username, password, port, hostname } = new URL(address)
  if (protocol !== 'https:' || username || password || port) return false
  return hostname === settings[platform].hosts.creator || platforms[platform].trusts?.(hostname, settings) === true
}
