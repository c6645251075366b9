import { setTimeout as pause } from 'node:timers/promises'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { stillTrue } from '../../base/still-true.ts'
import { within } from '../../base/within.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { boundId, signature } from './decide.ts'
import type { AccountHub } from './hub.ts'
import { NOBODY } from './identity.ts'

const LIMIT = 25_000
const TRIES = 16
const EVERY = 500

/**
 * The page for posts doesn't say whose it is. An unseen window on the home of the same browser does, and is
 * believed once it has said the same twice.
 */
export async function identityAtHome(hub: AccountHub, id: string, posts: PlatformWindow): Promise<AccountIdentity> {
  const { accounts, windows, places } = hub
  const account = accounts.row(id)
  const { platform, platformName } = account
  const own = boundId(account)
  const { name } = platformMetadata[platform]
  if (!own && !platformName) throw new Error(`请先扫码绑定${name}账号`)
  const same = stillTrue(() => [posts.closed, accounts.row(id).platformUserId])
  const { home } = places[platform]
  const window = await windows.open(id, home, { show: false, purpose: 'identity-check' })
  async function look(): Promise<AccountIdentity> {
    await window.navigate(home)
    let identity = NOBODY
    for (let tries = 0, last = ''; tries < TRIES; tries++) {
      identity = await hub.look(id, window)
      if (!same()) throw new Error(`${name}投稿账号或内容已变化`)
      if (identity.loggedOut || identity.verificationRequired) return identity
      if (identity.loggedIn && signature(identity) === last) return identity
      last = signature(identity)
      await pause(EVERY)
    }
    return identity
  }
  try {
    return await within(LIMIT, look(), () => new Error(`${name}账号同步尚未确认，请稍后继续`))
  } finally {
    await window.close()
  }
}
