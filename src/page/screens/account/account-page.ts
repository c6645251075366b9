import { html } from 'lit-html'
import { type ActionHandler, openRoute } from '../../frame/dispatch.ts'
import { refresh, rejectLoggedOutSnapshot } from '../../frame/workspace.ts'
import { kesto } from '../../host/adapter.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'

export function renderAccount() {
  const { user, balance } = shell.data.account
  return html`<header class="head"><h1>账号与设置</h1></header>
    <div class="list-page"><div class="line"><span class="avatar">${Array.from(user?.nickname || user?.username || '岚')[0]}</span>
      <span>${user?.nickname || '岚音用户'} <small>${user?.username}</small></span><span class="end">${balance ?? '—'} 积分 <small>充值暂未开放</small></span></div></div>
    <footer class="dock">${actionButton('account-logout', '退出登录')}</footer>`
}

/** Shows the newest account; an old one is better than none. */
export async function enterAccount() {
  if (!shell.data.account.loggedIn) return
  const isCurrent = await kesto.accountRefresh().then(
    () => true,
    () => false,
  )
  if (!isCurrent && shell.data.account.loggedIn) status('账号信息暂未同步，重新进入页面或网络恢复后将自动重试', 'note')
}

async function signOut() {
  try {
    rejectLoggedOutSnapshot({ account: await kesto.accountLogout() })
  } finally {
    await refresh()
  }
}

const actions: Record<string, () => Promise<void>> = {
  'account-logout': signOut,
  'account-recharge': () => openRoute('account'), // where the balance is explained
}

export const accountAction: ActionHandler = async action => {
  await actions[action]?.()
  return action in actions
}
