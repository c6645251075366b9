import { stillTrue } from '../../base/still-true.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { AccountProbeState } from '../engine/in-page/account-state.ts'
import type { Totals } from '../engine/in-page/totals.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { platforms } from '../platforms.ts'
import { boundId } from './decide.ts'
import { identityIn, NOBODY, type SeenDocument } from './identity.ts'
import type { StoredAccount } from './store.ts'

/** What an identity was read from; it counts only while that is unchanged. */
const evidence = new WeakMap<AccountIdentity, () => boolean>()
export const isCurrent = (identity: AccountIdentity): boolean => evidence.get(identity)?.() !== false

export interface Inspection {
  /** The account, which fails once it isn't there any more. */
  account(): StoredAccount
  /** Changes with the person who is signed in. */
  session(): unknown
  loggingIn: boolean
  home: string
  isTrusted(url: string): boolean
}

/** Reads who is logged in from every page of a window and its popups. No page makes it fail. */
export async function inspect(window: PlatformWindow, inspection: Inspection): Promise<AccountIdentity> {
  const { account, session, loggingIn, home, isTrusted } = inspection
  const { platform } = account()
  const same = stillTrue(() => {
    const family = window.family.map(({ id, opener, document, url }) => [id, opener?.id, document, url])
    return [window.closed, account().platform, session(), family]
  })
  const atHome = ({ url }: PlatformWindow) => new URL(url).origin === new URL(home).origin
  const documents: (SeenDocument & { window: PlatformWindow })[] = []
  let incomplete = false
  for (const one of window.family.filter(({ url }) => isTrusted(url))) {
    try {
      const state = await one.call<AccountProbeState>('accountProbe', undefined, { readOnly: true })
      documents.push({ ...state, window: one, atHome: atHome(one), first: one === window })
    } catch {
      incomplete = true
    }
    if (!same()) return NOBODY
  }
  if (incomplete) return { ...NOBODY, profilePending: true }
  const identity = identityIn(platform, documents, { loggingIn })
  if (!identity.loggedIn) return identity

  const { totalsAnywhere } = platforms[platform].identity
  const speaks = (one: SeenDocument) => one.atHome && (totalsAnywhere ? one.loggedIn : one.first)
  const source = documents.find(speaks)?.window
  const totals = await source?.call<Totals>('totals', undefined, { readOnly: true }).catch(() => undefined)
  if (!same()) return NOBODY
  const { fans, works } = totals ?? {}
  if (fans && isSamePerson(account(), identity))
    Object.assign(identity, { fansCount: fans.count, fansDisplay: fans.display })
  if (works) Object.assign(identity, { worksCount: works.count, worksDisplay: works.display })
  evidence.set(identity, same)
  return identity
}

/** The followers of somebody else are never written down for an account. */
const isSamePerson = (account: StoredAccount, seen: AccountIdentity): boolean => {
  const own = boundId(account)
  return (!own || own === seen.platformUserId) && (!account.platformName || account.platformName === seen.name)
}
