/*
 * Runs the dialog that changes the nickname. A typed name is checked here, then sent; success
 * closes the dialog, and a refusal puts the message beside the field. Any other failure leaves the
 * outcome open: the name is kept in `sent`, a fresh account is asked for, and the dialog closes as
 * saved once an account arrives that carries it. Until then saving is blocked, unless the user
 * types again.
 */
import { html, nothing } from 'lit-html'
import type { AccountSnapshot } from '../../../shared/account/account.ts'
import type { HostFailure } from '../../../shared/contract.ts'
import { render } from '../../frame/render.ts'
import { accountListeners, confirmedAccount, sameUser } from '../../host/account.ts'
import { kesto } from '../../host/adapter.ts'
import { holdOpen, redraw, vcModal } from '../../kit/dialog.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'

export function nicknameFault(name: string): string {
  if (!name.trim()) return '请输入昵称。'
  // Counts code points, not UTF-16 units; the input's `maxlength` of 48 leaves room for 24
  // characters of two units each.
  if (Array.from(name.trim()).length > 24) return '昵称不能超过24个字符。'
  // Tests the untrimmed name, so a line break at either end is refused too, although trimming
  // would remove it.
  return /[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}<>]/u.test(name) ? '请移除昵称中的换行、不可见字符或尖括号。' : ''
}

/** The server has said no. Anything else that goes wrong leaves it open whether the name was saved. */
export const isRefusal = ({ status, message }: Partial<HostFailure>): boolean =>
  status === 400 || /昵称需|昵称不能|昵称无效|昵称每天最多修改\s*2\s*次/.test(message ?? '')

const nameOf = ({ user }: AccountSnapshot) => user?.nickname || user?.username || ''

const OPEN = '保存结果未确认，正在自动核对，请勿重复保存。'

/** Changes the name. One that may have been saved is looked for, never sent a second time by itself. */
export function openNickname(): void {
  const isSameUser = sameUser()
  const current = nameOf(shell.data.account)
  let typed = current
  let error = ''
  let invalid = false
  let saving = false
  /** Sent, and nobody knows yet whether it arrived. */
  let sent = ''

  const draw = () => redraw(dialog)
  const input = () => dialog.querySelector('input')!
  const isNew = () => typed.trim() !== '' && typed.trim() !== current

  const done = () => {
    holdOpen(dialog, false)
    dialog.close()
    status('昵称已保存', 'done')
  }
  const refuse = (message: string) => {
    error = message
    invalid = true
    draw()
    input().focus()
  }
  const check = async () => {
    error = OPEN
    draw()
    try {
      await confirmedAccount() // `take` hears of the answer
      // `take` empties `sent` when the name turns up, so a value still here means that the account
      // read didn't show it.
      if (sent) error = '暂未确认保存结果，请稍后重新打开此窗口核对。'
    } catch {
      error = '网络暂不可用，输入已保留；连接恢复后将自动核对。'
    }
  }
  const save = async (event: Event) => {
    event.preventDefault()
    // A filled `sent` blocks a second request while the first one's outcome is unknown.
    if (saving || sent || !isNew()) return
    const fault = nicknameFault(typed)
    if (fault) return refuse(fault)
    const name = typed.trim()
    error = ''
    saving = true
    holdOpen(dialog, true)
    try {
      await kesto.accountUpdateNickname(name)
      if (dialog.open) done()
    } catch (failure) {
      if (!dialog.open) return
      const message = (failure as HostFailure).message.replace(/（HTTP \d+）$/, '')
      if (isRefusal(failure as HostFailure)) {
        // Must come before `refuse`: the field is disabled while saving, and a disabled field
        // can't take the focus.
        saving = false
        holdOpen(dialog, false)
        return refuse(message)
      }
      // Set before `check`, since `take` compares arriving accounts with it.
      sent = name
      await check()
    }
    saving = false
    if (dialog.open) holdOpen(dialog, false)
  }
  /** Every account that arrives may tell that the name is there. */
  const take = (account: AccountSnapshot) => {
    // With another user logged in, the dialog would show and change the wrong name.
    if (!isSameUser()) dialog.close()
    else if (sent && nameOf(account) === sent) {
      sent = ''
      done()
    }
  }
  const type = ({ target }: Event) => {
    typed = (target as HTMLInputElement).value
    // Typing gives up waiting for the sent name: an account that carries it no longer closes the
    // dialog, and the new text can be saved.
    error = sent = ''
    invalid = false
    draw()
  }

  const dialog = vcModal(
    '修改昵称',
    () => html`<dl><dt>当前昵称</dt><dd>${current}</dd></dl>
      <form id="nickname" novalidate @submit=${save}><label class="field"><span>新昵称</span><input maxlength="48" autocomplete="nickname"
        .value=${typed} aria-invalid=${invalid ? 'true' : nothing} aria-describedby="nickname-note" ?disabled=${saving} @input=${type}></label>
        <small id="nickname-note" class=${error ? 'error' : ''} role=${error ? 'alert' : nothing}>${error || '1–24 个字符'}</small></form>`,
    () => html`<button type="button" class="plain" data-vc-close ?disabled=${saving}>取消</button><button class="primary" form="nickname"
      aria-busy=${saving || nothing} ?disabled=${saving || !!sent || !isNew()}>${saving ? '保存中…' : '保存昵称'}</button>`,
    {
      closeLabel: '关闭修改昵称',
      closed() {
        accountListeners.splice(accountListeners.indexOf(take), 1)
        render()
      },
    },
  )
  // Registered once `dialog` exists, because `take` may close it.
  accountListeners.push(take)
  input().select()
}
