import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { ISSUES } from '../engine/person.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { platforms } from '../platforms.ts'
import type { StoredAccount } from './store.ts'

export type WatchMode = 'login' | 'check'

/** What follows from one look at an account's window. */
export type Decision =
  /** Look again; the message is for the user, in the meantime. */
  | { next: 'wait'; message?: string }
  | { next: 'confirm' }
  /** The check is over: only the user can log in again. */
  | { next: 'lost'; message: string }
  /** The user has to do something in the window, and gets the time for it. */
  | { next: 'ask'; about: 'verification' | 'person'; message: string }

export const signature = ({ loggedIn, name, platformUserId = '' }: AccountIdentity): string =>
  loggedIn ? `${name}\0${platformUserId}` : ''

type Known = Pick<StoredAccount, 'platform' | 'platformUserId'>

/** The id that any page of the account has to show; other platforms tell theirs only on the page for posts. */
export const boundId = ({ platform, platformUserId }: Known): string | undefined =>
  platforms[platform].login.bound ? platformUserId : undefined

/** `last` is the signature of the look before. */
export function decide(mode: WatchMode, account: Known, identity: AccountIdentity, last: string): Decision {
  const { platform } = account
  const { looks } = platforms[platform].login
  const name = platformMetadata[platform].fullName
  const own = boundId(account)
  if (identity.loggedIn) {
    if (own && !identity.platformUserId) return { next: 'wait' }
    if (own && identity.platformUserId !== own) {
      if (mode === 'check') return { next: 'lost', message: '平台会话与绑定账号不一致，请主动打开登录窗口重新登录' }
      const message = `当前登录的不是已绑定账号，请登录原${name}账号，或关闭窗口后重新添加账号`
      return { next: 'ask', about: 'person', message }
    }
    return looks === 1 || signature(identity) === last ? { next: 'confirm' } : { next: 'wait' }
  }
  if (identity.issue) return { next: 'wait', message: ISSUES[identity.issue] }
  if (identity.chooseAccount) return { next: 'wait', message: '请在官方页面选择要绑定的视频号并点击进入' }
  if (identity.profilePending) return { next: 'wait', message: '登录后正在等待平台账号资料，请保留窗口' }
  if (identity.verificationRequired) {
    if (mode === 'check') return { next: 'lost', message: '平台需要安全验证，请主动打开登录窗口完成验证' }
    const message = `请在${name}窗口完成短信或其他安全验证，完成后自动同步账号`
    return { next: 'ask', about: 'verification', message }
  }
  if (mode === 'check' && identity.loggedOut) return { next: 'lost', message: '登录已失效，请主动打开登录窗口重新登录' }
  return { next: 'wait' }
}
