import { html, type TemplateResult } from 'lit-html'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { platformName } from './accounts.ts'

// How platforms and the accounts there are recognised at a glance.

export const platformLogo = (platform: string): TemplateResult =>
  html`<i class="platform" aria-hidden="true">${platformName(platform)[0]}</i>`

type Shown = Partial<Pick<PlatformAccount, 'id' | 'platformName' | 'alias' | 'name' | 'avatarVersion'>>

export function accountAvatar({ platformName, alias, name }: Shown): TemplateResult {
  const [initial = '账'] = (platformName || alias || name || '账号').trim()
  return html`<span class="avatar" aria-hidden="true">${initial}</span>`
}
