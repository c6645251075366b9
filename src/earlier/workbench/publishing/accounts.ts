/*
 * Draws the accounts of one platform at a time and runs their menu, dialogs and simulated login
 * check. Tab, page, the running check and the open menu are kept in the closure of
 * createPlatformUI; the accounts live in an AccountList that shares its array with the host. A
 * press comes in through handle, which closes the menu and looks the action up in the table; the
 * work then changes accounts inside list.commit and asks the host to render. Dialogs close only
 * after a commit that succeeded, so a failed save leaves the typed alias in place.
 */
import { html, nothing } from 'lit-html'
import { data } from '../../../page/kit/html.ts'
import { icon } from '../../../page/kit/icon-runtime.ts'
import { nextItem } from '../../../page/kit/roving.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { type Actions, act } from '../actions.ts'
import { button, type Dialog, field, type Markup, onAction, pageHeading, statusMark, textOf } from '../kit.ts'
import {
  AccountList,
  avatar,
  loginStatus,
  logoOf,
  PLATFORMS,
  type PlatformUIHost,
  platformRow,
  tabName,
  type WorkbenchAccount,
} from './account-list.ts'
import { openDefaults } from './defaults.ts'

// The user's accounts on the five platforms, as a demonstration: binding asks for nothing and reaches nobody.

const PER_PAGE = 3
const LONGEST_ALIAS = 40

/**
 * Both are passing states, in which the card's login and check buttons are disabled.
 */
const isWaiting = ({ loginStatus: now }: WorkbenchAccount) => now === 'checking' || now === 'logging_in'

const time = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})
/**
 * A missing time, and 0 as well, reads as not yet checked.
 */
const checked = (at?: number) => (at ? time.format(at) : '尚未检测')

export function createPlatformUI(host: PlatformUIHost) {
  const list = new AccountList(host)
  // Can be held for good, since the list changes this array in place.
  const { accounts } = list
  let tab: PlatformId = 'douyin'
  let page = 0
  let isChecking = false
  // At most one menu is open; its trigger is kept so that focus and aria-expanded can be put right
  // on closing.
  let menu: { id: string; element: HTMLElement; trigger: HTMLElement } | undefined

  const shown = () => accounts.filter(({ platform }) => platform === tab)
  const find = (id?: string) => accounts.find(account => account.id === id)

  function view(): Markup {
    // The menu hangs on the body, outside this markup, and would otherwise stay behind when the
    // cards are redrawn.
    closeMenu()
    const all = shown()
    const pages = Math.max(1, Math.ceil(all.length / PER_PAGE))
    // The upper limit for page is applied here, because turn and remove don't apply one. With 4
    // accounts there are 2 pages; if the fourth is deleted while page is 1, it drops to 0.
    page = Math.min(page, pages - 1)
    const { name } = platformRow(tab)
    return html`${pageHeading(
      '平台账号',
      '',
      html`${button('平台全局设置', { action: 'kx-global' })}<button type="button" class="ui-button" data-action="kx-check-all" ?disabled=${isChecking} aria-busy=${isChecking || nothing}>${isChecking ? '检测中…' : '一键检测登录状态'}</button>${button('＋ 添加账号', { action: 'kx-add', variant: 'primary' })}`,
    )}
      <div role="tablist" aria-label="平台">${PLATFORMS.map(
        ({
          id,
        }) => html`<button type="button" role="tab" id="kx-tab-${id}" aria-selected=${id === tab} aria-controls="kx-platform-panel" tabindex=${id === tab ? 0 : -1}
          ${data({ action: 'kx-tab', id })}>${logoOf(id)}<span class="tab-label">${tabName(id)}</span><small>${accounts.filter(({ platform }) => platform === id).length}</small></button>`,
      )}</div>
      <div role="tabpanel" id="kx-platform-panel" aria-labelledby="kx-tab-${tab}" class="kx-cards">${
        all.length
          ? all.slice(page * PER_PAGE, (page + 1) * PER_PAGE).map(card)
          : html`<div class="ui-empty"><p>暂无${name}账号</p>${button('添加账号', { action: 'kx-add', variant: 'primary' })}</div>`
      }</div>
      ${
        pages > 1
          ? html`<nav class="line" aria-label="平台账号分页"><span>共 ${all.length} 个账号</span>${button('上一页', { action: 'kx-prev', small: true, disabled: !page })}<output>${page + 1} / ${pages}</output>${button('下一页', { action: 'kx-next', small: true, disabled: page === pages - 1 })}</nav>`
          : nothing
      }`
  }

  function card(account: WorkbenchAccount): Markup {
    const { id, alias, connected, checkedAt, loginStatus: now } = account
    const waiting = isWaiting(account)
    // The passing states are asked first, so a connected account under check reads 检测中 and not
    // 已登录.
    const text = now === 'checking' ? '检测中' : now === 'logging_in' ? '等待登录' : connected ? '已登录' : '未登录'
    return html`<article class="kx-card"><header class="line"><button type="button" class="plain kx-avatar" aria-label="登录平台：${alias}" ?disabled=${waiting} ${data({ action: 'kx-login', id })}>${avatar(alias)}<span class="kx-sign">${icon('log-in')}</span></button>
      <span><h3 class="cut" title=${alias}>${alias}</h3><small>最近检测：${checked(checkedAt)}</small></span>
      <button type="button" class="plain icon-only end" aria-label="更多操作：${alias}" aria-haspopup="menu" aria-expanded="false" ${data({ action: 'kx-more', id })}>${icon('ellipsis')}</button></header>
      <p>粉丝 — · 作品 —</p>
      <footer class="line"><span title="账号登录状态">${statusMark(`${text} · 演示`, waiting ? 'info' : connected ? 'success' : 'neutral')}</span>
        <button type="button" class="plain icon-only" aria-label="检测连接：${alias}" aria-busy=${now === 'checking' || nothing} ?disabled=${waiting} ${data({ action: 'kx-check', id })}>${icon('refresh-cw')}</button>
        <span class="end">${button(connected ? '打开后台' : '登录平台', { action: connected ? 'kx-backend' : 'kx-login', disabled: waiting, data: { id } })}</span></footer></article>`
  }

  // ---------- Menu ----------

  function closeMenu(focusBack = false) {
    if (!menu) return
    const { element, trigger } = menu
    // Cleared first, so a further call while the element is being removed returns at once.
    menu = undefined
    element.remove()
    trigger.ariaExpanded = 'false'
    // A render may have taken the trigger out of the page, and then there is nothing to focus.
    if (focusBack && trigger.isConnected) trigger.focus()
  }

  function openMenu(id: string, trigger: HTMLElement) {
    // Noted before closeMenu clears it: a second press on the same button closes the menu and
    // doesn't open it again.
    const wasOpen = menu?.id === id
    closeMenu()
    if (wasOpen || !find(id)) return
    const element = document.createElement('div')
    // The browser doesn't close a manual popover on an outside click or Escape; the listeners
    // further down do that.
    Object.assign(element, { className: 'menu', popover: 'manual', role: 'menu', ariaLabel: '账号操作' })
    const items = [
      ['kx-defaults', '发布设置'],
      ['kx-edit', '编辑别名'],
      ['kx-remove', '删除账号'],
    ] as const
    for (const [action, name] of items) {
      const item = document.createElement('button')
      Object.assign(item, { type: 'button', role: 'menuitem', tabIndex: -1, textContent: name })
      // The same two data fields as on a card's buttons, so handle and on treat a menu item like
      // them.
      Object.assign(item.dataset, { action, id })
      if (action === 'kx-remove') item.className = 'danger'
      element.append(item)
    }
    document.body.append(element)
    trigger.ariaExpanded = 'true'
    // Shown before it is measured: while hidden, its width and height would be 0.
    element.showPopover()
    const anchor = trigger.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height } = element
    // Lines up the right edges and keeps 12px from the sides. In a window 1000 wide, a menu of 160
    // under a button ending at 980 starts at 820; for a button ending at 100 the result of -60 is
    // raised to 12.
    const left = Math.max(12, Math.min(anchor.right - width, innerWidth - width - 12))
    // Needs room for the menu and 12px. With a window height of 800, a button from 670 to 700 and
    // a menu of 120, 100 is less than 132, so the menu goes above, at 670 - 120 - 7 = 543.
    const isBelow = innerHeight - anchor.bottom >= height + 12
    const top = isBelow ? anchor.bottom + 7 : Math.max(12, anchor.top - height - 7)
    Object.assign(element.style, { left: `${left}px`, top: `${top}px`, right: 'auto', bottom: 'auto' })
    menu = { id, element, trigger }
    element.querySelector('button')!.focus()
  }

  // ---------- Dialogs ----------

  const cancel = button('取消', { action: 'kx-dialog-cancel', variant: 'ghost' })

  /** The alias that was typed, or nothing and a word about it. */
  function typedAlias(dialog: Dialog, id: string, complaint: string): string | undefined {
    // Trimmed before the length is checked, so spaces alone count as empty.
    const alias = textOf(`#${id}`, dialog.el).trim()
    if (alias && alias.length <= LONGEST_ALIAS) return alias
    host.notify(complaint)
    return undefined
  }

  // With an account it logs that one in; without, it prepares a new one for the current tab, which
  // joins the list when the binding is confirmed.
  function bind(known?: WorkbenchAccount) {
    const { id: platform, name } = platformRow(known?.platform ?? tab)
    const account = known ?? { id: crypto.randomUUID(), name, platform, alias: '', connected: false }
    const dialog = host.dialog(
      known ? `登录${name}` : '添加账号',
      html`<h3 class="line">${logoOf(platform)}${name}账号绑定</h3><p>绑定账号后，可为作品选择发布平台。这里是演示：不需要密码，也不登录真实平台。</p>${field({ id: 'kx-login-alias', label: '账号别名', value: account.alias, placeholder: '例如：花间日常' })}`,
      html`${cancel}${button('完成绑定', { action: 'kx-dialog-bind', variant: 'primary' })}`,
    )
    onAction(dialog, 'kx-dialog-cancel', dialog.close)
    onAction(dialog, 'kx-dialog-bind', () => {
      const alias = typedAlias(dialog, 'kx-login-alias', '请填写1–40字账号别名')
      if (!alias) return
      // Adding and filling in form one commit, so a failed save takes back both.
      const isSaved = list.commit(() => {
        if (!known) accounts.push(account)
        Object.assign(account, { alias, connected: true, loginStatus: 'logged_in', checkedAt: Date.now() })
      })
      if (!isSaved) return
      // A new account is the last of its platform, so its page is shown: with 7 accounts, 6 / 3
      // gives page 2, the third.
      page = Math.floor((shown().length - 1) / PER_PAGE)
      dialog.close()
      host.render()
      host.notify('账号已添加')
    })
  }

  function rename(account: WorkbenchAccount) {
    const dialog = host.dialog(
      '编辑别名',
      field({ id: 'kx-alias', label: '账号别名', value: account.alias }),
      button('保存', { action: 'kx-dialog-save', variant: 'primary' }),
    )
    onAction(dialog, 'kx-dialog-save', () => {
      const alias = typedAlias(dialog, 'kx-alias', '请填写1–40字别名')
      // Without a valid alias commit isn't reached, and either failure leaves the dialog open.
      if (!alias || !list.commit(() => Object.assign(account, { alias }))) return
      dialog.close()
      host.render()
    })
  }

  function remove(account: WorkbenchAccount) {
    const dialog = host.dialog(
      '删除账号？',
      html`<p>${account.alias} · ${account.name}</p><p>移除此账号，不改动历史发布任务。</p>`,
      html`${cancel}${button('删除账号', { action: 'kx-dialog-delete', variant: 'danger' })}`,
    )
    onAction(dialog, 'kx-dialog-cancel', dialog.close)
    onAction(dialog, 'kx-dialog-delete', () => {
      // A function, so that the filter runs inside commit, on the list as it is after other tabs'
      // changes were taken over. It compares ids, not objects.
      const others = () => accounts.filter(({ id }) => id !== account.id)
      if (!list.commit(() => accounts.splice(0, accounts.length, ...others()))) return
      dialog.close()
      host.render()
      host.notify('账号已删除')
    })
  }

  async function check(ids: string[]): Promise<void> {
    // One check at a time, whether of one account or of all. The flag is set before the first
    // await, so a second press can't slip in between.
    if (isChecking) return
    isChecking = true
    // Looked up anew after the pause, since accounts may have been deleted meanwhile.
    const found = () => accounts.filter(({ id }) => ids.includes(id))
    // Set outside commit, as this state is for display and isn't stored.
    for (const account of found()) account.loginStatus = 'checking'
    host.render()
    // The pause stands for the check; the result is taken from the connected flag.
    await new Promise(done => setTimeout(done, 500))
    const isSaved = list.commit(() => {
      for (const account of found())
        Object.assign(account, { checkedAt: Date.now(), loginStatus: loginStatus(account) })
    })
    // Taking back a failed commit restores the content from just before the change, checking
    // included, so the status has to be derived again or the cards would stay disabled.
    if (!isSaved) for (const account of accounts) account.loginStatus = loginStatus(account)
    // Cleared before rendering, so that the button for checking all is drawn enabled.
    isChecking = false
    host.render()
    host.notify(isSaved ? '账号检测完成' : '检测结果未保存，请重试')
  }

  function showTab(id: PlatformId) {
    tab = id
    // The old page number belongs to another platform's list.
    page = 0
    host.render()
    document.getElementById(`kx-tab-${id}`)?.focus()
  }

  // Turns a function of an account into an action: the account is found by the id on the pressed
  // element, and a press for one that is gone does nothing.
  const on = (work: (account: WorkbenchAccount) => unknown) => (_: undefined, __: string, pressed: HTMLElement) => {
    const account = find(pressed.dataset.id)
    if (account) work(account)
  }
  const turn = (by: number) => () => {
    // Only the lower end is held here; view limits the upper one when it draws.
    page = Math.max(0, page + by)
    host.render()
  }
  const actions: Actions<undefined> = {
    'kx-tab': (_, __, pressed) => showTab(pressed.dataset.id as PlatformId),
    'kx-prev': turn(-1),
    'kx-next': turn(1),
    'kx-more': (_, __, trigger) => openMenu(trigger.dataset.id!, trigger),
    'kx-add': () => bind(),
    'kx-login': on(bind),
    'kx-edit': on(rename),
    'kx-remove': on(remove),
    'kx-global': () => openDefaults(list, tab),
    'kx-defaults': on(account => openDefaults(list, tab, account)),
    'kx-check': on(({ id }) => check([id])),
    'kx-check-all': () => check(accounts.map(({ id }) => id)),
    'kx-backend': (_, __, pressed) =>
      host.dialog(
        `打开${find(pressed.dataset.id)?.name ?? '平台'}后台`,
        html`<p>暂时无法打开创作者后台，请稍后重试。</p>`,
      ),
  }

  // Listens in the capture phase, so it runs before the handlers on the pressed element and isn't
  // missed if one of them stops the event.
  document.addEventListener(
    'click',
    ({ target }) => {
      // The menu's own trigger is left out. Were the menu closed here, openMenu would no longer
      // see that it was open, and a second press would open it again.
      const isOwn = menu?.element.contains(target as Node) || (target as Element).closest('[data-action="kx-more"]')
      if (!isOwn) closeMenu()
    },
    true,
  )
  document.addEventListener('keydown', event => {
    if (!menu) return
    // Escape works wherever the focus is; the keys below count only inside the menu.
    if (event.key === 'Escape') {
      event.preventDefault()
      return closeMenu(true)
    }
    const target = event.target as HTMLButtonElement
    if (!menu.element.contains(target)) return
    // The default isn't prevented: focus returns to the trigger, and the browser's own Tab moves
    // on from there.
    if (event.key === 'Tab') return closeMenu(true)
    const items = [...menu.element.querySelectorAll('button')]
    const next = nextItem(event.key, items.indexOf(target), items.length)
    // Keys without a target keep their usual effect.
    if (next === undefined) return
    event.preventDefault()
    items[next]!.focus()
  })
  // The position was worked out once on opening and doesn't follow a change of the window.
  addEventListener('resize', () => closeMenu())
  addEventListener('hashchange', () => closeMenu())

  return {
    view,
    closeMenu,
    openDefaults: (account?: WorkbenchAccount) => openDefaults(list, tab, account),
    get tab() {
      return tab
    },
    get globalDefaults() {
      // A copy, so that defaults are changed through the list and not from outside.
      return structuredClone(list.defaults)
    },
    /** Takes every action of its own, also one that it doesn't know. */
    handle(action: string, pressed: HTMLElement): boolean {
      // False tells the caller that the action belongs to someone else.
      if (!action.startsWith('kx-')) return false
      // A menu item is removed from the page here before its action runs; its data can still be
      // read from the element.
      if (action !== 'kx-more') closeMenu()
      act(actions, undefined, action, pressed)
      return true
    },
  }
}
