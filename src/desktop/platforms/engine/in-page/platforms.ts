import type { PlatformSettings } from '../settings.ts'

// What the settings say of the platforms. It comes with the scripts into every page.
declare const PLATFORMS: PlatformSettings

export const platforms: PlatformSettings = PLATFORMS

const originOf = (host: string): string => `https://${host}`
/** Finds the parts of a class. */
export const named = (name: string): string => `.${CSS.escape(name)}`

/** The page's address belongs to one of the hosts, and holds no login of its own. */
export function isAt(...hosts: string[]): boolean {
  const { origin, username, password } = new URL(location.href)
  return hosts.some(host => originOf(host) === origin) && !username && !password
}
