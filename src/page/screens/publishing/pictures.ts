import { html, nothing, type TemplateResult } from 'lit-html'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { isPlatform } from '../../../shared/publishing/platforms.ts'
import { kestoMedia } from '../../../shared/publishing/publishing-media.ts'

// How platforms and the accounts there are recognised at a glance.

/** Nothing for a platform that is no longer served. */
export const platformLogo = (platform?: string): TemplateResult =>
  isPlatform(platform)
    ? html`<i class="platform" aria-hidden="true" style="--logo: url(platform-logos/${platform}.svg)"></i>`
    : html``

type Shown = Partial<Pick<PlatformAccount, 'id' | 'platformName' | 'alias' | 'name' | 'avatarVersion'>>

const showPicture = ({ type, currentTarget }: Event) => {
  ;(currentTarget as HTMLElement).hidden = type === 'error'
}

/** The first letter of its name, and over it the account's own picture where there is one. */
export function accountFace({ id = '', platformName, alias, name, avatarVersion }: Shown): TemplateResult {
  const [initial = '账'] = (platformName || alias || name || '账号').trim()
  return html`${initial}${
    avatarVersion
      ? html`<img src=${kestoMedia('platform-avatar', id, avatarVersion)} alt="" draggable="false"
          @load=${showPicture} @error=${showPicture}>`
      : nothing
  }`
}

export const accountAvatar = (account: Shown): TemplateResult =>
  html`<span class="avatar" aria-hidden="true">${accountFace(account)}</span>`
