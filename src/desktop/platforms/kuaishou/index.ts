import { at, hangs, type LoginLook, type Platform, type PlatformAddresses } from '../engine/platform.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { kuaishouServices } from './api-route.ts'
import { staticMirrors } from './mirrors.ts'
import { call } from './page-calls.ts'
import { kuaishouForm } from './page-flow.ts'

function addresses({ kuaishou }: PlatformSettings): PlatformAddresses {
  const { creator, passport } = kuaishou.hosts
  const profile = at(creator, '/profile')
  const callback = at(creator, '/rest/infra/sts', { followUrl: profile, setRootDomain: 'true' })
  const byCode = { sid: 'kuaishou.web.cp.api', callback, indexPage: 'login-qrcode' }
  return {
    home: at(creator, '/'),
    login: at(passport, '/pc/account/login/', byCode),
    check: profile,
    posted: [at(creator, '/article/manage/video')],
  }
}

/** The way from the login to the page for creators sometimes ends on an empty page. */
async function afterLogin(look: LoginLook): Promise<string | undefined> {
  const { window, identity, settings } = look
  const { check } = addresses(settings)
  const { origin, pathname } = new URL(window.url)
  const stage = /^\/(rest\/infra\/sts|profile\/?)?$/.exec(pathname)?.[0]
  const arrived = origin === new URL(check).origin && stage !== undefined
  const page = arrived ? await call(window, 'loginPage', undefined, { readOnly: true }) : undefined
  const free = !identity.issue && !identity.verificationRequired && !page?.verificationRequired
  const blank = page?.blank && page.ready && !page.redirectRejected && free
  return hangs(look, blank ? stage : undefined) ? check : undefined
}

export const kuaishou: Platform = {
  addresses,
  trusts: (hostname, { kuaishou }) => `.${hostname}`.endsWith(`.${kuaishou.domain}`),
  login: {
    bound: true,
    looks: 1,
    onOwnPage: true,
    rescue: { message: '正在恢复快手后台并同步账号资料', address: afterLogin },
    async isSlow(window, settings) {
      if (!window.url.startsWith(addresses(settings).check)) return false
      const page = await call(window, 'loginPage', undefined, { readOnly: true }).catch(() => undefined)
      return page?.loaded === false
    },
  },
  identity: { totalsAnywhere: true },
  mirrors: staticMirrors,
  failureCode: ({ result }) => result - 1,
  services: kuaishouServices,
  form: kuaishouForm,
}
