import { elapsed } from '../../base/elapsed.ts'
import { platforms } from '../platforms.ts'
import { assertIdle, hasOpen } from './deliveries.ts'
import type { AccountHub } from './hub.ts'

// What the user does in the platforms' own pages: log in, look around.

const REOPEN = 60_000

/** Opens the platform's login before the user, and watches what comes of it. */
export async function logIn({ accounts, windows, watches, places, deliveries }: AccountHub, id: string): Promise<void> {
  assertIdle(deliveries.of(id), { toLogIn: true })
  const { platform, loginStatus, lastLoginOpenedAt = 0 } = accounts.enabled(id)
  const known = windows.own(id)
  if (!known) {
    const wait = Math.ceil((REOPEN - elapsed(lastLoginOpenedAt)) / 1000)
    if (wait > 0) throw new Error(`请等待 ${wait} 秒后再打开登录，避免频繁请求二维码`)
    accounts.updateSession(id, { lastLoginOpenedAt: Date.now() })
  }
  const { login } = places[platform]
  const window = await windows.openOwn(id, login, { show: true, purpose: 'interactive' })
  if (watches.of(id)?.mode === 'login') return
  // A window that was open for something else may stand anywhere.
  if (known && platforms[platform].login.onOwnPage && loginStatus !== 'logged_in')
    window.navigate(login).catch(() => {})
  watches.start(id, window, 'login')
}

/** Opens the platform's home for the user. As long as it is open, it tells whether the login holds. */
export async function openBackend(hub: AccountHub, id: string): Promise<void> {
  const { accounts, windows, watches, places } = hub
  assertIdle(hub.deliveries.of(id))
  const { platform, loginStatus } = accounts.enabled(id)
  if (loginStatus !== 'logged_in') throw new Error('请先登录平台并确认登录有效')
  const window = await windows.openOwn(id, places[platform].home, { show: true, purpose: 'backend' })
  window.purpose = 'backend'
  const check = () => {
    const free = accounts.has(id) && !watches.of(id) && !hasOpen(hub.deliveries.of(id))
    if (free && windows.isTrusted(id, window.url)) watches.start(id, window, 'check')
  }
  if (!window.listenerCount('loaded')) window.on('loaded', check).on('moved', check)
  const watch = watches.of(id)
  if (watch) watch.closes = false
  else check()
}

/** Writes the saved login into the platform's own form. It goes to no other page. */
export async function fillSavedLogin({ accounts, windows }: AccountHub, id: string): Promise<void> {
  accounts.enabled(id)
  const window = windows.own(id)
  if (!window || !windows.isTrusted(id, window.url)) throw new Error('请先打开此账号的登录窗口')
  const saved = accounts.credentials(id)
  if (!saved.password) throw new Error('尚未保存账号密码')
  const filled = await window.call<boolean>('fillLogin', saved)
  if (!filled) throw new Error('请在平台窗口切换到账号密码登录，再填入已保存信息')
}
