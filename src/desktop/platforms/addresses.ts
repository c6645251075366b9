import type { PlatformId } from '../../shared/publishing/platforms.ts'
import type { PlatformSettings } from './engine/settings.ts'

// Where each platform's pages are, and which addresses are its own.

export interface PlatformAddresses {
  /** Its page for creators, where a login shows. */
  home: string
  login: string
  /** Where an existing login is looked at. */
  check: string
  /** The posts of the account. */
  posts: string
}

const at = (host: string, path: string, query?: Record<string, string>) =>
  `https://${host}${path}${query ? `?${new URLSearchParams(query)}` : ''}`

export function addresses(settings: PlatformSettings): Record<PlatformId, PlatformAddresses> {
  const { douyin, kuaishou, channels, xiaohongshu, bilibili } = settings
  const usual = ({ hosts }: { hosts: { creator: string } }, home: string, login = home) => {
    const page = at(hosts.creator, home)
    return { home: page, login: at(hosts.creator, login), check: page, posts: page }
  }
  const profile = at(kuaishou.hosts.creator, '/profile')
  const callback = at(kuaishou.hosts.creator, '/rest/infra/sts', { followUrl: profile, setRootDomain: 'true' })
  const byCode = { sid: 'kuaishou.web.cp.api', callback, indexPage: 'login-qrcode' }
  const member = usual(bilibili, '/platform/home')
  return {
    douyin: usual(douyin, '/'),
    kuaishou: {
      home: at(kuaishou.hosts.creator, '/'),
      login: at(kuaishou.hosts.passport, '/pc/account/login/', byCode),
      check: profile,
      posts: at(kuaishou.hosts.creator, '/article/manage/video'),
    },
    channels: usual(channels, '/', '/login.html'),
    xiaohongshu: usual(xiaohongshu, '/new/home', '/login'),
    bilibili: {
      ...member,
      login: at(bilibili.hosts.passport, '/login', { gourl: member.home }),
      posts: at(bilibili.hosts.creator, '/platform/upload-manager/article'),
    },
  }
}

/** An address that an account's login may be shown to. */
export function isTrusted(settings: PlatformSettings, platform: PlatformId, address: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, username, password, port, hostname } = new URL(address)
  if (protocol !== 'https:' || username || password || port) return false
  const { domain, hosts } = settings[platform]
  if (hostname === hosts.creator) return true
  if (platform === 'bilibili') return hostname === settings.bilibili.hosts.passport
  // 抖音 and 快手 lead a login through several of their own sites.
  return (platform === 'douyin' || platform === 'kuaishou') && `.${hostname}`.endsWith(`.${domain}`)
}
