import { bilibili } from './bilibili.ts'
import { channels } from './channels.ts'
import { douyin } from './douyin.ts'
import { kuaishou } from './kuaishou.ts'
import type { PlatformRecord } from './spec.ts'
import { xiaohongshu } from './xiaohongshu.ts'

/** In the order of every list and loop. */
export const platformIds = ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const
export type PlatformId = (typeof platformIds)[number]

export const declared: Record<PlatformId, PlatformRecord> = { douyin, kuaishou, channels, xiaohongshu, bilibili }
