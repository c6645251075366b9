import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { SessionResponse } from '../../browser/session-request.ts'
import { addresses } from '../addresses.ts'
import type * as bilibili from '../bilibili/in-page/main.ts'
import { caller } from '../engine/page-scripts.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import type * as kuaishou from '../kuaishou/in-page/main.ts'
import { isBilibiliSession } from './bilibili-services.ts'
import type { AccountIdentity } from './identity.ts'

// How logging in goes on each platform, one row for each.

export interface LoginLook {
  window: PlatformWindow
  identity: AccountIdentity
  settings: PlatformSettings
  /** What this login remembers from look to look. */
  memory: { since?: number; stage?: string; askedAt?: number; authenticated?: boolean }
  request(url: string): Promise<SessionResponse>
  now: number
}

/** A page that hangs though the login has succeeded: where to go instead, once in a login. */
export interface Rescue {
  message: string
  address(look: LoginLook): Promise<string | undefined>
}

interface Login {
  /** The account stays with the person whose id it was first seen with. */
  bound: boolean
  /** So many looks in a row have to find the same person. */
  looks: 1 | 2
  /** Makes the login page show its code. */
  prepare?: string
  rescue?: Rescue
}

const PATIENCE = 4000
const ASK_EVERY = 5000

/** The same stage for four seconds: the page had its time to go on by itself. */
function hangs({ memory, now }: LoginLook, stage: string | undefined): boolean {
  if (!stage || memory.stage !== stage) Object.assign(memory, { stage, since: now })
  return stage !== undefined && now - memory.since! >= PATIENCE
}

export const logins: Record<PlatformId, Login> = {
  douyin: { bound: false, looks: 1 },
  kuaishou: {
    bound: true,
    looks: 1,
    rescue: {
      message: '正在恢复快手后台并同步账号资料',
      async address(look) {
        const { window, identity, settings } = look
        const { check } = addresses(settings).kuaishou
        const { origin, pathname } = new URL(window.url)
        const stage = /^\/(rest\/infra\/sts|profile\/?)?$/.exec(pathname)?.[0]
        const arrived = origin === new URL(check).origin && stage !== undefined
        const page = arrived
          ? await caller<typeof kuaishou>()(window, 'loginPage', undefined, { readOnly: true })
          : undefined
        const free = !identity.issue && !identity.verificationRequired && !page?.verificationRequired
        const blank = page?.blank && page.ready && !page.redirectRejected && free
        return hangs(look, blank ? stage : undefined) ? check : undefined
      },
    },
  },
  channels: {
    bound: false,
    looks: 2,
    rescue: {
      message: '正在进入视频号后台并同步账号资料',
      async address({ identity, settings }) {
        const done = identity.loginComplete && !identity.verificationRequired && !identity.issue
        return done ? new URL('/platform/home', addresses(settings).channels.home).href : undefined
      },
    },
  },
  xiaohongshu: { bound: false, looks: 2, prepare: 'enterScanMode' },
  bilibili: {
    bound: true,
    looks: 2,
    rescue: {
      message: '正在进入B站创作中心并同步账号资料',
      async address(look) {
        const { window, identity, settings, memory, now } = look
        const page = await caller<typeof bilibili>()(window, 'loginPage', undefined, { readOnly: true })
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
        return hangs(look, memory.authenticated ? 'login' : undefined) ? addresses(settings).bilibili.home : undefined
      },
    },
  },
}
