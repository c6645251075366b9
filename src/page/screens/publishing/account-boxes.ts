import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { LoginStatus, PlatformAccount } from '../../../shared/publishing/account.ts'
import { choice } from '../../kit/ui.ts'
import { accountLabel, byPlatform, platformLoginNames, platformName } from './accounts.ts'
import { accountAvatar, platformLogo } from './pictures.ts'

// Accounts to be ticked, one by one or a whole platform at once.

/** The marks beside the words for a login. */
const marks: Partial<Record<LoginStatus, string>> = {
  not_logged_in: 'waiting',
  unknown: 'unknown',
  logging_in: 'running',
  checking: 'running',
}

export const loginState = ({ loginStatus }: PlatformAccount, { place = '', title = '' } = {}): TemplateResult =>
  html`<span class="status ${place}" data-status=${marks[loginStatus] ?? nothing} title=${title || nothing}>${platformLoginNames[loginStatus] ?? '待检测'}</span>`

export const isLoggedIn = ({ loginStatus }: PlatformAccount): boolean => loginStatus === 'logged_in'

interface Picking {
  picked: Set<string>
  /** Which accounts a box for many of them ticks; the others are chosen one by one. */
  ready?: (account: PlatformAccount) => boolean
  changed: () => void
}

/** How a box for many accounts stands. */
export function groupState(accounts: PlatformAccount[], { picked, ready = () => true }: Omit<Picking, 'changed'>) {
  const usable = accounts.filter(ready)
  const count = usable.filter(({ id }) => picked.has(id)).length
  return { all: count > 0 && count === usable.length, some: count > 0 && count < usable.length, none: !usable.length }
}

export function groupBox(accounts: PlatformAccount[], name: string, picking: Picking, place = ''): TemplateResult {
  const { picked, ready = () => true, changed } = picking
  const { all, some, none } = groupState(accounts, picking)
  const pickAll = (event: Event) => {
    const { checked } = event.target as HTMLInputElement
    for (const account of accounts)
      if (!checked) picked.delete(account.id)
      else if (ready(account)) picked.add(account.id)
    changed()
  }
  return html`<label class="choice ${place}">${choice(html`<input type="checkbox" .checked=${live(all)}
    .indeterminate=${live(some)} ?disabled=${none} @change=${pickAll}>`)}${name}</label>`
}

function accountBox(account: PlatformAccount, { picked, changed }: Picking): TemplateResult {
  const { id, platform } = account
  const name = accountLabel(account)
  const pick = () => {
    if (!picked.delete(id)) picked.add(id)
    changed()
  }
  return html`<label class="line choice">${choice(html`<input type="checkbox" data-account=${id}
    aria-label="选择${platformName(platform)}账号：${name}" .checked=${live(picked.has(id))}
    @change=${pick}>`)}${accountAvatar(account)}<span class="cut" title=${name}>${name}</span>${loginState(account, { place: 'end' })}</label>`
}

/** One part for each platform that has accounts. */
export const accountBoxes = (accounts: PlatformAccount[], picking: Picking): TemplateResult[] =>
  byPlatform(accounts).map(
    ([platform, own]) => html`<section>
      <div class="line">${platformLogo(platform)}<h3>${platformName(platform)}</h3><small>${own.length}</small>${groupBox(own, '全选', picking, 'end')}</div>
      <div class="pairs">${own.map(account => accountBox(account, picking))}</div>
    </section>`,
  )
