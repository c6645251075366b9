import { type Platform, usualAddresses } from '../engine/platform.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { channelsServices } from './api-route.ts'
import { channelsForm } from './page-flow.ts'

const addresses = ({ channels }: PlatformSettings) =>
  usualAddresses(channels.hosts.creator, '/', ['/platform/post/list'], '/login.html')

export const channels: Platform = {
  addresses,
  login: {
    bound: false,
    looks: 2,
    scanned: true,
    revision: 1,
    rescue: {
      message: '正在进入视频号后台并同步账号资料',
      async address({ identity, settings }) {
        const done = identity.loginComplete && !identity.verificationRequired && !identity.issue
        return done ? new URL('/platform/home', addresses(settings).home).href : undefined
      },
    },
  },
  identity: { atHome: true },
  failureCode: ({ errCode, data }) => errCode || data?.baseResp?.errcode,
  services: channelsServices,
  form: channelsForm,
}
