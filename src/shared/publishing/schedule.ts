import type { PublishSettings } from './draft.ts'
import { type PlatformId, platformIds, platformMetadata } from './platforms.ts'

// When a work is published: one whole minute for all its platforms, or at once.

const HOUR = 3_600_000
const DAY = 24 * HOUR

/** A time to the minute, in UTC; empty text: at once. */
export function normalize(value: string | null | undefined): string {
  if (!value) return ''
  const time = typeof value === 'string' ? new Date(value) : new Date(Number.NaN)
  if (Number.isNaN(time.getTime())) throw new Error('定时发布时间无效')
  time.setUTCSeconds(0, 0)
  return time.toISOString()
}

type Timing = Partial<Pick<PublishSettings, 'scheduleAt' | 'scheduleScope' | 'platforms'>>

/** The work's one time. Older drafts have a time for each platform: two different ones are a conflict. */
export function resolve({ scheduleAt, scheduleScope, platforms = {} }: Timing): {
  scheduleAt: string
  conflict: boolean
} {
  const own = normalize(scheduleAt)
  if (own || scheduleScope === 'work') return { scheduleAt: own, conflict: false }
  const times = platformIds.map(id => normalize(platforms[id]?.scheduleAt as string | undefined)).filter(Boolean)
  const [time = '', ...others] = new Set(times)
  return others.length ? { scheduleAt: '', conflict: true } : { scheduleAt: time, conflict: false }
}

/** The settings with this as the work's one time. */
export function apply<S extends Timing>(settings: S, value: string): S {
  const timed = { ...settings, scheduleAt: normalize(value), scheduleScope: 'work' as const }
  if (!settings.platforms) return timed
  const rows = Object.entries(settings.platforms).map(([platform, { scheduleAt: _, ...row }]) => [platform, row])
  return { ...timed, platforms: Object.fromEntries(rows) }
}

export function hint(platform: PlatformId): string {
  const { schedule: window } = platformMetadata[platform]
  if (!window) return ''
  const { minHours, maxDays } = window
  return `${platformMetadata[platform].name}定时发布需提前 ${minHours} 小时，最多提前 ${maxDays} 天`
}

/** Why a platform doesn't take a work for this time. */
export function issues(platform: PlatformId, value: string, now = Date.now()): string[] {
  if (!value) return []
  let ahead: number
  try {
    ahead = Date.parse(normalize(value)) - now
  } catch (error) {
    return [(error as Error).message]
  }
  if (ahead <= 0) return ['定时发布请选择未来时间']
  const { schedule: window } = platformMetadata[platform]
  const fits = !window || (ahead >= window.minHours * HOUR && ahead <= window.maxDays * DAY)
  return fits ? [] : [`${hint(platform)}；请调整发布时间`]
}
