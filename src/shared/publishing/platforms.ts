/** The platforms in the order of every list and loop. */
export const platformIds = ['douyin', 'kuaishou', 'channels', 'xiaohongshu', 'bilibili'] as const
export type PlatformId = (typeof platformIds)[number]
