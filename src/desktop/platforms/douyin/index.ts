import { type Platform, usualAddresses } from '../engine/platform.ts'
import { douyinServices } from './api-route.ts'
import { douyinForm } from './page-flow.ts'

export const douyin: Platform = {
  addresses: ({ douyin }) => usualAddresses(douyin.hosts.creator, '/', ['/creator-micro/content/manage']),
  trusts: (hostname, { douyin }) => `.${hostname}`.endsWith(`.${douyin.domain}`),
  login: { bound: false, looks: 1 },
  identity: { loggedOutBy: 'home' },
  failureCode: ({ status_code }) => status_code,
  services: douyinServices,
  form: douyinForm,
}
