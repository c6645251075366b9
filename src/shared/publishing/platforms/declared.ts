import { bilibili } from './bilibili.ts'
import { channels } from './channels.ts'
import { douyin } from './douyin.ts'
import { kuaishou } from './kuaishou.ts'
import type { PlatformRecord } from './spec.ts'
import { xiaohongshu } from './xiaohongshu.ts'

/** In the order of every list and loop. */
export const platformIds = ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const
export type PlatformId = (typeof platformIds)[number]

const records = { douyin, kuaishou, channels, xiaohongshu, bilibili }
export const declared: Record<PlatformId, PlatformRecord> = records

/** What its record says that our publisher sets there: where posts are written, each has its setter. */
export type OwnSetting<Platform extends PlatformId> = (typeof records)[Platform]['automated'][number]
