import { readFileSync } from 'node:fs'
import shipped from '../../../config/platforms.json' with { type: 'json' }

/**
 * The platforms' hosts and the names of what their pages consist of. Development replaces the shipped file as a whole,
 * and with it the way into the network: then no platform can be reached.
 */
export type PlatformSettings = typeof shipped & { browserArguments?: string[] }

export const readPlatformSettings = (file: string | undefined): PlatformSettings =>
  file ? JSON.parse(readFileSync(file, 'utf8')) : shipped
