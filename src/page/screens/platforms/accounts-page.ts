/*
 * Draws the screen of platform accounts: a tab for each platform, the accounts of the chosen one
 * in pages, and buttons for logging in and checking. Accounts, pending logins and the progress of
 * a check are read from `shell.data` at each drawing, while `shown` holds the chosen platform and
 * page. Clicks on tabs and pager go through `show`, which changes `shown` and renders again. Most
 * other buttons carry only a `data-action` and an id, and are handled elsewhere.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { type PlatformId, platformIds } from '../../../shared/publishing/platforms.ts'
import { render } from '../../frame/render.ts'
import type { Screen } from '../../frame/screens.ts'
import { isPublishingKnown } from '../../host/publishing.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { fullTime, shortTime } from '../../kit/format.ts'
import { drawn } from '../../kit/html.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { pager, tabs } from '../../kit/ui-components.ts'
import { shell } from '../../state/shell-state.ts'
import { isLoggedIn, loginState } from '../publishing/account-boxes.ts'
import { platformName } from '../publishing/accounts.ts'
import { accountFace, platformLogo } from '../publishing/pictures.ts'
import { readAhead, showOutcome } from '../publishing/sync.ts'
import { unread } from '../publishing/unread.ts'
import { openAccountMenu } from './account-menu.ts'
import { openGlobalDefaults } from './defaults-dialog.ts'

// The screen "平台账号": the user's accounts on the platforms, whichever project is open.

export const accountsScreen: Screen = {
  name: '平台账号',
  menu: 'tools',
  icon: 'platforms',
  hint: '所有工程共用的平台账号',
  everywhere: true,
  view: renderAccounts,
  approach: readAhead,
  enter: () => void showOutcome(), // what is known shows at once
}

/**
 * Accounts on one page.
 */
const PAGE = 3

/**
 * Kept at module level, so platform and page are still the same when the user comes back to the
 * screen. The page counts from 0.
 */
const shown = { platform: platformIds[0] as PlatformId, page: 0 }

/**
 * Changes only what is given. Choosing another platform therefore passes `page: 0` as well, or the
 * new list would open at the old one's page.
 */
const show = (change: Partial<typeof shown>) => {
  Object.assign(shown, change)
  render()
}

function renderAccounts(): TemplateResult {
  const { platform } = shown
  const own = shell.data.platformAccounts.filter(account => account.platform === platform)
  // At least one page even without accounts; otherwise the line below would set the page to -1.
  const pages = Math.max(1, Math.ceil(own.length / PAGE))
  // The list may have shrunk since the last drawing. With four accounts and the second page open
  // (1), removing one leaves three accounts and one page, so the page goes back to 0. This has to
  // happen before `list` cuts out its part.
  shown.page = Math.min(shown.page, pages - 1)
  return html`<header class="head"><h1>平台账号</h1><small>所有工程共用</small><div class="tools"><button type="button"
      class="plain" @click=${() => openGlobalDefaults(platform)}>${icon('sliders-horizontal')}平台全局设置</button></div></header>
    <div class="list-page">
      ${tabs({
        name: '平台',
        items: platformIds.map(id => ({ id, name: platformName(id), count: countOf(id), picture: platformLogo(id) })),
        chosen: platform,
        choose: id => show({ platform: id as PlatformId, page: 0 }),
      })}
      <div class="scroll">${openLogin()}${own.length ? list(own) : empty()}</div>
    </div>
    <footer class="dock">${
      pages > 1 ? html`<small>共 ${own.length} 条</small>${pager(shown.page, pages, page => show({ page }))}` : nothing
    }<div class="end">${checkAll()}${actionButton('platform-add', '添加账号', { id: platform, kind: 'primary' })}</div></footer>`
}

/** How many of a platform's accounts are logged in, and how many there are. */
function countOf(platform: PlatformId): string {
  // Five accounts of which two are logged in give `2/5`. All accounts of the platform count, not
  // just those on the open page.
  const own = shell.data.platformAccounts.filter(account => account.platform === platform)
  return `${own.filter(isLoggedIn).length}/${own.length}`
}

function checkAll(): TemplateResult {
  // Before any check there may be no record at all; the empty object then leads to the ordinary
  // button.
  const { active, completed, total } = shell.data.platformAccountCheck ?? {}
  return active
    ? html`<button type="button" disabled aria-busy="true">检测中${completed}/${total}</button>`
    : actionButton('platform-check-all', '一键检测登录状态')
}

/** A code that waits to be scanned: its window may lie behind this one. */
function openLogin(): TemplateResult | typeof nothing {
  // Only a login on the chosen platform is mentioned; one that waits on another platform shows up
  // when its tab is opened.
  const login = shell.data.platformLogins.find(({ platform }) => platform === shown.platform)
  if (!login) return nothing
  return html`<p class="batch" role="status"><span class="status" data-status="waiting">${login.message}</span><button type="button"
    class="plain end" data-action="platform-add" data-id=${login.platform}>返回扫码窗口</button></p>`
}

/**
 * Says that there are no accounts only when the publishing data is known. Until then an empty list
 * proves nothing, and `unread` stands in its place.
 */
const empty = () =>
  isPublishingKnown(shell.projectId)
    ? html`<div class="ui-empty">${icon('users')}<h2>暂无${platformName(shown.platform)}账号</h2>${actionButton(
        'platform-add',
        '添加账号',
        { id: shown.platform },
      )}</div>`
    : unread('平台账号', 'platforms')

/**
 * With five accounts, page 1 shows the entries at 3 and 4. Rows are keyed by id, so a row's
 * elements stay with their account when the list changes, and with them the keyboard's focus.
 */
const list = (accounts: PlatformAccount[]) =>
  html`<ul class="rows titled accounts">${repeat(
    accounts.slice(shown.page * PAGE, (shown.page + 1) * PAGE),
    ({ id }) => id,
    row,
  )}</ul>`

/** A control that has just been shut off hands the keyboard on to the one that never is. */
const takeFocus = drawn(
  button => button.parentElement!.querySelector('button:disabled:focus') && button.focus({ preventScroll: true }),
)

/**
 * One account with its picture, name, login state and buttons. The main button opens the
 * platform's backend when the account is logged in, and otherwise starts a login.
 */
function row(account: PlatformAccount): TemplateResult {
  const { id, loginStatus, loginMessage, checkedAt = 0, lastCheckAttemptAt = 0 } = account
  const name = nameOf(account)
  const isChecking = loginStatus === 'checking'
  // While a check or a login is running, the buttons for login, backend and check are shut off.
  // The menu button stays usable, which is why `takeFocus` sits on it.
  const waits = isChecking || loginStatus === 'logging_in'
  const isIn = isLoggedIn(account)
  // The row shows the latest attempt, even one that brought no result, while the tooltip tells
  // only of `checkedAt`. With a check at 9:00 and a later attempt at 10:00, the row says 10:00 and
  // the tooltip 9:00. Missing times count as 0, and 0 in both means never checked.
  const lastCheck = Math.max(checkedAt, lastCheckAttemptAt)
  const checked = checkedAt ? `最近检测 ${fullTime(checkedAt)}` : ''
  return html`<li>
    <button type="button" class="plain avatar large" data-action="platform-login" data-id=${id} title="点击头像登录平台"
      aria-label="登录平台：${name}" ?disabled=${waits}>${accountFace(account)}</button>
    <span><b class="cut" title=${name}>${name}</b>${audience(account)}</span>
    ${loginState(account, { title: [loginMessage, checked].filter(Boolean).join(' · ') })}
    <small>${lastCheck ? `最近检测：${shortTime(lastCheck)}` : '尚未检测'}</small>
    <button type="button" data-action=${isIn ? 'platform-backend' : 'platform-login'} data-id=${id} ?disabled=${waits}>${
      isIn ? html`打开后台${icon('external-link')}` : html`${icon('log-in')}登录平台`
    }</button>
    <button type="button" class="plain icon-only" data-action="platform-check" data-id=${id} title="后台检测连接"
      aria-label="检测连接：${name}" ?disabled=${waits} aria-busy=${isChecking || nothing}>${icon('refresh-cw')}</button>
    <button type="button" class="plain icon-only" title="更多操作" aria-label="更多操作：${name}" aria-haspopup="menu"
      @click=${(event: Event) => openAccountMenu(event.currentTarget as HTMLElement, account)} ${takeFocus}>${icon('ellipsis')}</button>
  </li>`
}

/** Here the name that the platform shows comes first. */
const nameOf = ({ platformName, alias, name }: PlatformAccount) => platformName || alias || name || '未绑定账号'

/**
 * The platform's own wording wins over the number, but only if the number is valid: without a
 * count there is a dash, even when a wording exists. 0 is a real count and is shown.
 */
const grouped = (count?: number, display?: string): string =>
  Number.isSafeInteger(count) && count! >= 0 ? display || count!.toLocaleString('zh-CN') : '—'

function audience(account: PlatformAccount): TemplateResult {
  const { alias, fansCount, fansDisplay, fansUpdatedAt, worksCount, worksDisplay } = account
  // The alias is added only where the title shows something else. An account titled by its alias,
  // having no name from the platform, doesn't repeat it here.
  const own = alias && alias !== nameOf(account) ? `${alias} · ` : ''
  return html`<small class="cut" title=${fansUpdatedAt ? `更新于 ${fullTime(fansUpdatedAt)}` : '检测后同步'}>${own}粉丝 ${grouped(
    fansCount,
    fansDisplay,
  )} · 作品 ${grouped(worksCount, worksDisplay)}</small>`
}
