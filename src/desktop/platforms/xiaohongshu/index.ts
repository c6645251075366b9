import { type Platform, usualAddresses } from '../engine/platform.ts'
import type * as scripts from './in-page/main.ts'

export const xiaohongshu: Platform = {
  addresses: ({ xiaohongshu }) => usualAddresses(xiaohongshu.hosts.creator, '/new/home', '/login'),
  login: { bound: false, looks: 2, scanned: true, prepare: 'enterScanMode' satisfies keyof typeof scripts },
  identity: {},
}
