/*
 * Shows a dialog that asks for an email address and sends a reset mail to it. One `state` variable
 * drives the texts, the button and which controls are shut off; `show` is the one place that
 * changes it, together with `fault`, and then redraws. A submit goes from the address check
 * through `sending` to `sent` or `failed`, and typing afterwards leads back to `idle`.
 */
import { html, nothing } from 'lit-html'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { kesto } from '../../host/adapter.ts'
import { redraw, vcModal } from '../../kit/dialog.ts'
import { $ } from '../../kit/html.ts'
import { isEmail } from './registration-rules.ts'

const SENT = '如果该邮箱已注册，重置邮件将发送至邮箱，请检查收件箱和垃圾邮件。重置后请重新登录。'

/** Sends a mail with which a new password is set. It never tells whether the address has an account. */
export function openPasswordRecovery(email = '') {
  let state: 'idle' | 'sending' | 'sent' | 'failed' = 'idle'
  let fault = ''
  const field = () => $<HTMLInputElement>('#recovery-email')!
  const show = (next: typeof state, text = '') => {
    state = next
    fault = text
    redraw(dialog)
  }
  const send = async (event: Event) => {
    event.preventDefault()
    if (state === 'sending') return
    const address = field().value.trim()
    if (!isEmail(address)) {
      // Nothing has been sent yet, so the state stays `idle` and the button keeps its first label
      // instead of offering a repeat.
      show('idle', '请填写有效的注册邮箱')
      return field().focus()
    }
    // Set before the await: a second submit is turned away by the check above while the first is
    // still running.
    show('sending')
    try {
      await kesto.accountForgotPassword(address)
      show('sent')
    } catch (error) {
      show('failed', kestoErrors.message(error, { operation: 'passwordRecovery' }))
    }
  }
  // One label for each state. After `sent` the button stays shut off until the address is edited,
  // because the form's input handler goes back to `idle`.
  const labels = { idle: '发送重置邮件', sending: '发送中…', sent: '已发送', failed: '重新发送' }
  const dialog = vcModal(
    '找回密码',
    () => html`<p>输入注册邮箱，我们会发送重置链接。请在15分钟内打开邮件设置新密码。</p>
      <form id="recovery" novalidate @submit=${send} @input=${() => state !== 'sending' && show('idle')}>
        <label class="field"><span>注册邮箱</span><input id="recovery-email" type="email" autocomplete="email" maxlength="200" value=${email}
          aria-describedby="recovery-note" aria-invalid=${fault ? 'true' : nothing} ?disabled=${state === 'sending'}></label>
      </form>
      <p id="recovery-note" class=${fault ? 'error' : ''} aria-live="polite">${state === 'sent' ? SENT : fault}</p>`,
    () => html`<button type="button" class="plain" data-vc-close>返回登录</button><button class="primary" form="recovery"
      ?disabled=${state === 'sending' || state === 'sent'} aria-busy=${state === 'sending'}>${labels[state]}</button>`,
    { closeLabel: '关闭找回密码' },
  )
  field().focus()
}
