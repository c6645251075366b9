/*
 * Tells which account is signed in by giving creatorAccount the creator host, the login path and
 * the selectors for the name and avatar in the page's header.
 */
import type { AccountProbeState } from '../../engine/in-page/account-state.ts'
import { creatorAccount } from '../../engine/in-page/creator-account.ts'
import { named, platforms } from '../../engine/in-page/platforms.ts'
import { markup } from './markup.ts'

const { hosts } = platforms.xiaohongshu

export const accountProbe = (): AccountProbeState =>
  creatorAccount({
    host: hosts.creator,
    login: /^\/login\/?$/,
    names: [`header ${named(markup.userInfo)} ${named(markup.nameBox)}`],
    block: named(markup.userInfo),
    avatar: `img${named(markup.avatar)}`,
  })
