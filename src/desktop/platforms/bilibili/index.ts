import { caller } from '../engine/page-scripts.ts'
import { at, hangs, type LoginLook, type Platform, type PlatformAddresses, usualAddresses } from '../engine/platform.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { bilibiliFans, bilibiliWorks, isBilibiliSession } from './account-services.ts'
import { bilibiliServices } from './api-route.ts'
import { bilibiliCatalog } from './catalog.ts'
import type * as scripts from './in-page/main.ts'
import { bilibiliForm } from './page-flow.ts'

const call = caller<typeof scripts>()
const ASK_EVERY = 5000

function addresses({ bilibili }: PlatformSettings): PlatformAddresses {
  const { creator, passport } = bilibili.hosts
  const usual = usualAddresses(creator, '/platform/home', ['/platform/upload-manager/article'])
  return { ...usual, login: at(passport, '/login', { gourl: usual.home }) }
}

/** The login page may forget to lead on: its services know whether somebody is logged in. */
async function afterLogin(look: LoginLook): Promise<string | undefined> {
  const { window, identity, settings, memory, now } = look
  const page = await call(window, 'loginPage', undefined, { readOnly: true })
  const checked = page?.verificationRequired || identity.verificationRequired
  const free = !identity.issue || identity.issue === 'scan_failed'
  if (!page || checked || !free) return void hangs(look, undefined)
  if (now - (memory.askedAt ?? 0) >= ASK_EVERY) {
    const { url } = window
    memory.askedAt = now
    const authenticated = await isBilibiliSession(settings, look.request)
    if (window.url !== url) return undefined
    memory.authenticated = authenticated
  }
  return hangs(look, memory.authenticated ? 'login' : undefined) ? addresses(settings).home : undefined
}

export const bilibili: Platform = {
  addresses,
  trusts: (hostname, { bilibili }) => hostname === bilibili.hosts.passport,
  login: {
    bound: true,
    looks: 2,
    scanned: true,
    rescue: { message: '正在进入B站创作中心并同步账号资料', address: afterLogin },
  },
  identity: { loggedOutBy: 'any', atHome: true },
  totals: { fans: bilibiliFans, works: bilibiliWorks },
  catalog: bilibiliCatalog,
  failureCode: ({ code }) => code,
  services: bilibiliServices,
  form: bilibiliForm,
}
