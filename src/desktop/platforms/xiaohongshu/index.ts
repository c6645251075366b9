import { type Platform, usualAddresses } from '../engine/platform.ts'
import { xiaohongshuServices } from './api-route.ts'
import type * as scripts from './in-page/main.ts'
import { xiaohongshuForm } from './page-flow.ts'

export const xiaohongshu: Platform = {
  addresses: ({ xiaohongshu }) =>
    usualAddresses(xiaohongshu.hosts.creator, '/new/home', ['/publish/success', '/new/note-manager'], '/login'),
  login: { bound: false, looks: 2, scanned: true, prepare: 'enterScanMode' satisfies keyof typeof scripts },
  identity: {},
  failureCode: ({ code }) => code,
  services: xiaohongshuServices,
  form: xiaohongshuForm,
}
