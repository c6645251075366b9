/*
 * Draws the account screen in chapters, answers its actions and keeps account and records fresh
 * while it is shown. Entering the screen reads both; after `startAccount`, two polls, a returning
 * network and a changed balance lead to further reads. The drawing takes its data from `shell`,
 * where `leaving` marks a sign-out under way.
 */
import { html, type TemplateResult } from 'lit-html'
import type { ActionHandler } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { beside } from '../../frame/run.ts'
import { refresh, rejectLoggedOutSnapshot } from '../../frame/workspace.ts'
import { accountListeners, readAccount } from '../../host/account.ts'
import { kesto } from '../../host/adapter.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { poll } from '../../kit/poller.ts'
import { shell } from '../../state/shell-state.ts'
import { type Chapter, currentChapter, openChapter, renderChapters, startChapters } from './chapters.ts'
import { openNickname } from './nickname.ts'
import { renderPrices } from './prices.ts'
import { history, readHistory } from './records/history.ts'
import { renderRecords } from './records/records.ts'
import { settings } from './settings.ts'

// The screen "账号与设置" of whoever is signed in.

function profile(): TemplateResult {
  const { user, balance } = shell.data.account
  const name = user?.nickname || user?.username || '岚音口播账号'
  // Destructuring a string takes a whole code point, so a name that starts with an emoji isn't cut
  // in half. The fallback name above keeps it from being empty.
  const [initial] = name
  return html`<div class="line"><span class="avatar large" aria-hidden="true">${initial!.toUpperCase()}</span><h2 class="cut">${name}</h2><button
    type="button" class="plain icon-only" data-action="account-nickname-open" aria-label="修改昵称" title="修改昵称">${icon('pencil')}</button><span
    class="status">已登录</span><span class="end">当前积分</span><output class="figure">${balance ?? '—'}</output></div>`
}

/**
 * Brings the page back to the top of the records, but only while they are the current chapter.
 */
const toRecords = () => currentChapter() === 'records' && openChapter('records')

const chapters: Chapter[] = [
  { id: 'profile', name: '账号信息', view: profile },
  { id: 'records', name: '积分与创作记录', view: () => renderRecords(toRecords) },
  { id: 'pricing', name: '创作费用', view: () => renderPrices(shell.data.account) },
  ...settings,
]

export const renderAccount = (): TemplateResult => html`<header class="head"><h1>账号与设置</h1></header>
  <div class="list-page">${renderChapters('账号与设置分类', chapters)}</div>
  <footer class="dock">${actionButton('account-logout', shell.leaving ? '正在退出…' : '退出登录', { kind: 'plain', busy: shell.leaving })}<div class="end"><button type="button"
    class="primary" data-action="account-recharge">${icon('wallet')}充值积分</button></div></footer>`

const isShown = () => shell.route === 'account' && shell.data.account.loggedIn

/** Shows the newest account; an old one is better than none. */
export async function enterAccount(): Promise<void> {
  if (!isShown()) return
  // Not awaited, so a slow history doesn't hold back the account.
  readHistory()
  const isCurrent = await readAccount().then(
    () => true,
    () => false,
  )
  // Asked again, because the user may have left the screen while the answer was on its way.
  if (!isCurrent && isShown()) status('账号信息暂未同步，重新进入页面或网络恢复后将自动重试', 'note')
}

/** The account server may take its time: only this button waits. */
async function signOut() {
  if (shell.leaving) return
  shell.leaving = true
  render()
  try {
    rejectLoggedOutSnapshot({ account: await kesto.accountLogout() })
  } finally {
    // Lowered after a failure too: left up, it would make each later press return at the top of
    // `signOut`.
    shell.leaving = false
    await refresh()
  }
}

async function checkUpdate() {
  await kesto.checkUpdate()
}

const actions: Record<string, () => unknown> = {
  'account-logout': () => beside(signOut),
  'account-nickname-open': openNickname,
  'update-check': checkUpdate,
}

export const accountAction: ActionHandler = async action => {
  await actions[action]?.()
  // Tells the caller whether the action belonged to this screen; a name that isn't in the table
  // runs nothing.
  return action in actions
}

/** For as long as the page lives. */
export function startAccount(): void {
  startChapters()
  poll(readHistory, { every: 10_000, needed: () => isShown() && currentChapter() === 'records' && !history.busy })
  poll(readAccount, { every: 10_000, needed: isShown })
  addEventListener('online', () => isShown() && readAccount().catch(() => {}))
  // With null at first, the first balance to arrive counts as a change.
  let balance: number | null = null
  accountListeners.push(account => {
    // A step from 100 to 80 reads the history once, if the screen is shown and no read is under
    // way. The balance is remembered in either case, so a change that came while the screen was
    // away starts no read here later; `enterAccount` reads the history anyway.
    if (account.balance !== balance && isShown() && !history.busy)
      readHistory() // something new is to be explained
    ;({ balance } = account)
  })
}
