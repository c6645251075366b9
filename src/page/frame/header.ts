import { render as draw, html } from 'lit-html'
import { isDemonstration } from '../../shared/account/account.ts'
import { shell } from '../state/shell-state.ts'

/** Repaints what the top row tells of the account: who is signed in, and the balance. */
export function updateAccountHeader(): void {
  const { loggedIn, user, balance } = shell.data.account
  const button = document.getElementById('header-account')
  const credits = document.getElementById('header-credits')
  if (!button || !credits) return
  const name = loggedIn ? user?.nickname || user?.username || '岚音用户' : '登录账号'
  const initial = loggedIn ? Array.from(name)[0]!.toUpperCase() : '星'
  draw(html`<span class="avatar">${initial}</span>${name}`, button)
  button.ariaLabel = loggedIn ? `账号与设置 ${name}` : name

  const shown = balance ?? '—'
  draw(html`<b>${shown}</b>积分`, credits)
  credits.hidden = !loggedIn
  credits.ariaLabel = `${shown}积分，点击充值`
  credits.title = '充值积分'
  document.getElementById('header-demonstration')!.hidden = !isDemonstration(shell.data.account.server)
}
