import type { BilibiliCatalog } from '../../../shared/publishing/account.ts'
import type { Mirrors, PlatformWindow } from '../../browser/platform-window.ts'
import type { SessionResponse } from '../../browser/session-request.ts'
import type { ApiRoute } from './api-publisher.ts'
import type { AccountProbeState } from './in-page/account-state.ts'
import type { PageFlow, UploadPageState } from './page-publisher.ts'
import type { FailureCode } from './refusal.ts'
import type { PlatformSettings } from './settings.ts'

// All that is a platform's own, in one record.

export interface PlatformAddresses {
  /** Its page for creators, where a login shows. */
  home: string
  login: string
  /** Where an existing login is looked at. */
  check: string
  /** Where its page leads on to after a post: the account's list of works, or a page that says so. */
  posted: string[]
}

/** Who is logged in, as all pages of a window say together. */
export interface AccountIdentity extends AccountProbeState {
  /** A page shows its login while another one has the account. */
  loginConflict?: true
  worksCount?: number
  worksDisplay?: string
}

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

export interface PlatformLogin {
  /** The account stays with the person whose id it was first seen with. */
  bound: boolean
  /** So many looks in a row have to find the same person. */
  looks: 1 | 2
  /** An account without a name has never been logged in. */
  scanned?: true
  /** Its code is on no other page: a window that stands elsewhere is led there. */
  onOwnPage?: true
  /** A login in progress has a browser profile of its own revision. */
  revision?: 1
  /** The script that makes the login page show its code. */
  prepare?: string
  rescue?: Rescue
  /** Its page is still loading, which can take minutes. */
  isSlow?(window: PlatformWindow, settings: PlatformSettings): Promise<boolean>
}

export interface PlatformIdentity {
  /** Whose login page says that the account is logged out, whatever other pages say: those of its home, or any. */
  loggedOutBy?: 'home' | 'any'
  /** Any page that has the account tells its totals, not only the first. */
  totalsAnywhere?: true
  /** The page for posts doesn't say whose it is: its home does. */
  atHome?: true
}

type AskService = (url: string) => Promise<SessionResponse>
export interface Count {
  count: number
  display: string
}

/** Totals that its services tell when no page shows them. */
export interface PlatformTotals {
  fans(settings: PlatformSettings, ask: AskService, uid: string): Promise<Count>
  works(settings: PlatformSettings, ask: AskService, uid: string): Promise<Count>
}

export interface Platform {
  addresses(settings: PlatformSettings): PlatformAddresses
  /** Sites besides that for creators which a login leads through. */
  trusts?(hostname: string, settings: PlatformSettings): boolean
  /** For each account's browser: other hosts for the scripts of its pages. */
  mirrors?(settings: PlatformSettings): Mirrors
  login: PlatformLogin
  identity: PlatformIdentity
  totals?: PlatformTotals
  /** What an account may choose from for its posts. */
  catalog?(settings: PlatformSettings, ask: AskService): Promise<BilibiliCatalog>
  failureCode: FailureCode
  /** Publishes through its page's own services, and through its form. */
  services: ApiRoute<unknown>
  form: PageFlow<UploadPageState>
}

/** An address on a platform's site. */
export const at = (host: string, path: string, query?: Record<string, string>): string =>
  `https://${host}${path}${query ? `?${new URLSearchParams(query)}` : ''}`

/** The addresses of a platform that has everything on its site for creators. */
export function usualAddresses(creator: string, home: string, posted: string[], login = home): PlatformAddresses {
  const page = at(creator, home)
  return { home: page, login: at(creator, login), check: page, posted: posted.map(path => at(creator, path)) }
}

const PATIENCE = 4000

/** The same stage for four seconds: the page had its time to go on by itself. */
export function hangs({ memory, now }: LoginLook, stage: string | undefined): boolean {
  if (!stage || memory.stage !== stage) Object.assign(memory, { stage, since: now })
  return stage !== undefined && now - memory.since! >= PATIENCE
}
