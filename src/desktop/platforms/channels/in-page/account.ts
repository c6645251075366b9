/*
 * Reads which account a 视频号 page shows, and how far a login has come. The shared account reader
 * gets the selectors for names, block and avatar, and calls back for the login stage. That stage
 * comes from the page's own login components, found by walking the component tree around the QR
 * code.
 */
import type { AccountProbeState } from '../../engine/in-page/account-state.ts'
import { creatorAccount } from '../../engine/in-page/creator-account.ts'
import { all } from '../../engine/in-page/elements.ts'
import { named, platforms } from '../../engine/in-page/platforms.ts'
import { type Component, componentOf, seen } from '../../engine/in-page/reading.ts'
import { markup } from './markup.ts'

const { hosts } = platforms.channels

export const accountProbe = (): AccountProbeState =>
  creatorAccount({
    host: hosts.creator,
    login: /login\.html|\/platform\/login/,
    names: [
      `${named(markup.sideAccount)} ${named(markup.sideName)}`,
      `${named(markup.card)} ${named(markup.nickname)}`,
    ],
    block: `${named(markup.sideAccount)}, ${named(markup.card)}`,
    avatar: `img${named(markup.avatar)}`,
    loginStage,
    choosesAccount: () => seen(named(markup.chooser)).length > 0,
  })

/** Flags of the page's login component, and what they mean. */
const STAGES = {
  hasError: 'oauth_error',
  showNoAccount: 'no_account',
  showAllBaned: 'account_unavailable',
  showDisabledTip: 'account_unavailable',
  showFinderList: 'choose_account',
  oauthHandled: 'authorizing',
}
const MOST_COMPONENTS = 80

function loginStage(): string | undefined {
  const stages = loginComponents().map(component => {
    if (component.loginCompleted === true) return 'completed'
    // The first set flag wins, so the order of STAGES matters: with both hasError and
    // showNoAccount set, the stage is oauth_error.
    const [, stage] = Object.entries(STAGES).find(([flag]) => component[flag]) ?? []
    return stage ?? 'waiting_confirmation'
  })
  // One completed component outweighs the others; otherwise the last found speaks. Without login
  // components the result is undefined.
  return stages.find(stage => stage === 'completed') ?? stages.at(-1)
}

function loginComponents(): Component[] {
  const found = new Set<Component>()
  const visit = (component: Component | undefined) => {
    // The set stops repeated visits where walks from several ancestors overlap, and the limit
    // keeps a large tree from being walked whole.
    if (!component || found.has(component) || found.size === MOST_COMPONENTS) return
    found.add(component)
    component.$children?.forEach(visit)
  }
  for (const wrapper of all(named(markup.qrLogin)))
    for (let element: Element | null = wrapper; element; element = element.parentElement) visit(componentOf(element))
  // Login components are told by these two functions, since the walk also gathers unrelated ones.
  const isLogin = ({ initOAuthQrcode, handleOAuthMessage }: Component) =>
    typeof initOAuthQrcode === 'function' && typeof handleOAuthMessage === 'function'
  return [...found].filter(isLogin)
}
