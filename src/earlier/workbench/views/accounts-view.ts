/*
 * Builds the account page as markup from the accounts and the current tab and page, and keeps no
 * state. The accounts of one platform are filtered out, cut into pages and drawn as cards below
 * the tabs. Buttons carry action names and tabs carry their platform in a data attribute; whoever
 * handles these must call the view again with new values.
 */
import { html, nothing } from 'lit-html'
import { data } from '../../../page/kit/html.ts'
import { button, type Markup, pageHeading, statusMark } from '../kit.ts'
import { avatar, PLATFORMS, type WorkbenchAccount } from '../publishing/account-list.ts'

// The accounts as the first version of the page showed them.

export const ACCOUNTS_PER_PAGE = 3

/**
 * An account's `name` is its platform and `alias` its own name, so the tab is compared with
 * `name`. `page` counts from 0 and isn't limited here.
 */
export function accountsView(accounts: WorkbenchAccount[], { tab = '抖音', page = 0 } = {}): Markup {
  const shown = accounts.filter(({ name }) => name === tab)
  // Seven accounts give 3 pages, with 3, 3 and 1 cards.
  const pages = Math.max(1, Math.ceil(shown.length / ACCOUNTS_PER_PAGE))
  const card = ({ id, alias, name, connected, checkedAt }: WorkbenchAccount) =>
    html`<article class="kx-card"><header class="line">${avatar(alias)}<span><h3>${alias}</h3><small>${name}</small></span></header><p>粉丝 — · 作品 —</p><small>最近检测：${checkedAt ? '刚刚' : '尚未检测'}</small>
      <footer class="line">${connected ? statusMark('已登录 · 演示', 'success') : statusMark('未绑定')}<span class="end line">${button(connected ? '检测连接' : '登录平台', { action: `connect-${id}`, small: true })}${button('账号发布设置', { action: 'platform-defaults', small: true, variant: 'ghost' })}</span></footer></article>`
  return html`${pageHeading(
    '平台账号',
    '岚音工程共用；两款产品分别绑定，星鹿会话不受影响。',
    html`${button('平台全局设置', { action: 'platform-defaults', small: true })}${button('一键检测登录状态', { action: 'platform-check-all', small: true })}${button('添加账号', { action: 'platform-add', variant: 'primary', small: true })}`,
  )}
    <div class="line" role="group" aria-label="发布平台">${PLATFORMS.map(
      ({ name }) =>
        html`<button type="button" class="plain" aria-pressed=${name === tab} ${data({ platformTab: name })}>${name} <small>${accounts.filter(account => account.name === name).length}</small></button>`,
    )}</div>
    <div class="kx-cards">${shown.slice(page * ACCOUNTS_PER_PAGE, (page + 1) * ACCOUNTS_PER_PAGE).map(card)}</div>
    ${shown.length > ACCOUNTS_PER_PAGE ? html`<nav class="line" aria-label="平台账号分页">${button('上一页', { action: 'platform-prev', disabled: !page })}<output>${page + 1}/${pages}</output>${button('下一页', { action: 'platform-next', disabled: page === pages - 1 })}</nav>` : nothing}`
}
