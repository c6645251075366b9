/*
 * Stores the person a confirmed login has found, then goes round until followers, works and
 * picture are there or the tries or the time run out. A round writes the identity, asks the
 * platform's services, takes the picture, and after a pause looks at the page again for the next
 * round. Since the page or person can change during any wait, `isSame` is asked again before later
 * results are written.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { stillTrue } from '../../base/still-true.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { platforms } from '../platforms.ts'
import type { Avatars } from './avatars.ts'
import type { AccountHub } from './hub.ts'
import { isCurrent } from './inspect.ts'
import type { StoredAccount } from './store.ts'
import type { Watch } from './watch.ts'

/**
 * Four rounds have three pauses between them, 4.5 seconds in all. `LIMIT` is looked at only at the
 * end of a round, so a slow round can run past it.
 */
const TRIES = 4
const EVERY = 1500
const LIMIT = 15_000

/**
 * A login is confirmed: writes down who it is, and then completes picture and totals, which may come later. False when
 * the page or its person has changed; nothing more is written then.
 */
export async function completeProfile(hub: AccountHub, watch: Watch, first: AccountIdentity): Promise<boolean> {
  const { accounts, avatars, windows } = hub
  const { id, window } = watch
  const samePage = stillTrue(() => [window.url, window.document])
  // If the first look had no id, a later one may bring it; once there was an id, it has to stay
  // the same.
  const isSame = (identity: AccountIdentity) =>
    watch.current() &&
    samePage() &&
    isCurrent(identity) &&
    identity.loggedIn &&
    identity.name === first.name &&
    (!first.platformUserId || identity.platformUserId === first.platformUserId)
  const isWhole = (account: StoredAccount) =>
    account.fansCount !== undefined && account.worksCount !== undefined && avatars.file(account) !== undefined

  const end = Date.now() + LIMIT
  for (let tries = 1, identity = first; ; tries++) {
    if (!isSame(identity)) return false
    hub.remember(id, identity)
    await readServices(hub, id, identity, () => isSame(identity))
    const { avatarUrl } = identity
    const ask: Parameters<Avatars['take']>[2] = (url, options) => windows.request(id, url, options)
    if (avatarUrl) await avatars.take(id, avatarUrl, ask, () => isSame(identity))
    if (!isSame(identity)) return false
    // True even if something is still missing: the login holds without its totals or picture.
    if (tries === TRIES || Date.now() >= end || isWhole(accounts.row(id))) return true
    // Unreferenced, so this wait alone doesn't keep the process running.
    await pause(EVERY, undefined, { ref: false })
    if (!watch.current()) return false
    identity = await hub.look(id, window)
  }
}

/** Some platforms tell totals when they are asked for them, also where no page shows them. */
async function readServices(hub: AccountHub, id: string, identity: AccountIdentity, isSame: () => boolean) {
  const { accounts, windows, settings, catalogs } = hub
  const { platform, fansCount, worksCount } = accounts.row(id)
  const { platformUserId: uid } = identity
  const { totals, catalog } = platforms[platform]
  // The user can ask for it again.
  if (catalog && !catalogs.of(id)) await catalogs.refresh(id).catch(() => {})
  if (!totals || !uid) return
  const ask = (url: string) => windows.request(id, url, { limit: 65_536, signal: AbortSignal.timeout(10_000) })
  // Only a total that the account lacks is asked for, and a failed request leaves it missing for
  // the next round.
  const fans = fansCount === undefined ? await totals.fans(settings, ask, uid).catch(() => undefined) : undefined
  const works = worksCount === undefined ? await totals.works(settings, ask, uid).catch(() => undefined) : undefined
  // The answers may arrive after somebody else has signed in; then they are dropped.
  if (!isSame()) return
  const now = Date.now()
  accounts.updateSession(id, {
    ...(fans && { fansCount: fans.count, fansDisplay: fans.display, fansUpdatedAt: now }),
    ...(works && { worksCount: works.count, worksDisplay: works.display, worksUpdatedAt: now }),
  })
}
