import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { LoginStatus, PlatformAccount } from '../../../shared/publishing/account.ts'
import { openRoute } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { run } from '../../frame/run.ts'
import { redraw } from '../../kit/dialog.ts'
import { choice } from '../../kit/ui.ts'
import { shell } from '../../state/shell-state.ts'
import {
  accountLabel,
  byPlatform,
  chooseAccounts,
  chosenAccountIds,
  platformLoginNames,
  platformName,
} from './accounts.ts'
import { openDialog } from './dialogs.ts'
import { accountAvatar, platformLogo } from './pictures.ts'

/** The marks beside the words for a login. */
const marks: Partial<Record<LoginStatus, string>> = {
  not_logged_in: 'waiting',
  unknown: 'unknown',
  logging_in: 'running',
  checking: 'running',
}

export const loginState = ({ loginStatus }: PlatformAccount): TemplateResult =>
  html`<span class="status end" data-status=${marks[loginStatus] ?? nothing}>${platformLoginNames[loginStatus] ?? '待检测'}</span>`

/** How a box for many accounts stands. Only those that are logged in count: the others are chosen one by one. */
export function groupState(accounts: PlatformAccount[], picked: ReadonlySet<string>) {
  const ready = accounts.filter(({ loginStatus }) => loginStatus === 'logged_in')
  const count = ready.filter(({ id }) => picked.has(id)).length
  return { all: count > 0 && count === ready.length, some: count > 0 && count < ready.length, none: !ready.length }
}

/** Lets the user say where the next publication goes. Nothing changes until that is confirmed. */
export function choosePublishAccounts(): void {
  const picked = new Set(chosenAccountIds())

  const pick = ({ id }: PlatformAccount) => {
    if (!picked.delete(id)) picked.add(id)
    redraw(dialog)
  }
  const pickAll = (accounts: PlatformAccount[]) => (event: Event) => {
    const { checked } = event.target as HTMLInputElement
    for (const { id, loginStatus } of accounts)
      if (!checked) picked.delete(id)
      else if (loginStatus === 'logged_in') picked.add(id)
    redraw(dialog)
  }
  const groupBox = (accounts: PlatformAccount[], name: string, place = '') => {
    const { all, some, none } = groupState(accounts, picked)
    return html`<label class="choice ${place}">${choice(html`<input type="checkbox" .checked=${live(all)}
      .indeterminate=${live(some)} ?disabled=${none} @change=${pickAll(accounts)}>`)}${name}</label>`
  }
  const accountBox = (account: PlatformAccount) => {
    const name = accountLabel(account)
    return html`<label class="line choice">${choice(html`<input type="checkbox" data-account=${account.id}
      aria-label="选择${platformName(account.platform)}账号：${name}" .checked=${live(picked.has(account.id))}
      @change=${() => pick(account)}>`)}${accountAvatar(account)}<span class="cut" title=${name}>${name}</span>${loginState(account)}</label>`
  }
  const leave = () => {
    dialog.close()
    run(() => openRoute('platforms'))
  }
  const count = () => shell.data.platformAccounts.filter(({ id }) => picked.has(id)).length

  const content = () => {
    const { platformAccounts } = shell.data
    if (!platformAccounts.length)
      return html`<div class="ui-empty"><h2>暂无平台账号</h2><button type="button" @click=${leave}>添加账号</button></div>`
    return html`<div class="line">${groupBox(platformAccounts, '全选已登录账号')}<output class="end">已选 ${count()} 个账号</output></div>
      ${byPlatform(platformAccounts).map(
        ([platform, accounts]) => html`<section>
          <div class="line">${platformLogo(platform)}<h3>${platformName(platform)}</h3><small>${accounts.length}</small>${groupBox(accounts, '全选', 'end')}</div>
          <div class="pairs">${accounts.map(accountBox)}</div>
        </section>`,
      )}`
  }
  const confirm = () => {
    chooseAccounts(picked)
    dialog.close()
    render()
  }
  const dialog = openDialog(
    '选择发布账号',
    content,
    () => html`<button type="button" class="plain" @click=${leave}>平台账号</button>
      <div class="end"><button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" @click=${confirm}>确认选择${count() ? `（${count()}）` : ''}</button></div>`,
    { id: 'publish-account-picker', closeLabel: '关闭账号选择', width: '640px' },
  )
}
