/*
 * Draws the login page and signs the user in. Messages and flags live in the module's `form`,
 * while email and password stay in their inputs and are read only on signing in. `signIn` checks
 * the fields, then the consent, and only then calls the host; a failure ends in
 * `accountLoginFeedback`. Each change of `form` is followed by `render`, which draws the page from
 * it again.
 */
import { html, nothing } from 'lit-html'
import { type AccountSnapshot, isDemonstration } from '../../../shared/account/account.ts'
import type { HostFailure } from '../../../shared/contract.ts'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { render } from '../../frame/render.ts'
import { refresh } from '../../frame/workspace.ts'
import { kesto } from '../../host/adapter.ts'
import { kestoConfirm } from '../../kit/confirm.ts'
import { $ } from '../../kit/html.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import { loginResources } from '../resource-pack/panel.ts'
import { kestoAuthConsent } from './consent.ts'
import { isEmail } from './registration-rules.ts'

/**
 * These are the ids of the inputs and also the keys of `form.errors`, so one value finds both the
 * message and the element.
 */
type Field = 'account-username' | 'account-password'

/** What the form says, besides what is typed into it. */
const form = {
  errors: {} as Partial<Record<Field, string>>,
  message: '',
  failed: false,
  shown: false, // the password
  pending: false,
}

/** Shows what is wrong with a field, and takes the user there. */
export function accountLoginFieldFeedback(field: Field, message: string) {
  // The message is rendered first, so that it stands beside the field when the focus arrives
  // there.
  form.errors[field] = message
  render()
  const input = $(`#${field}`)
  input?.focus()
  // The short shake is left out for users who ask their system for less motion.
  if (!matchMedia('(prefers-reduced-motion: reduce)').matches)
    input?.animate({ translate: ['0', '-6px', '5px', '-3px', '0'] }, 240)
}

/** Shows a failure, or a text that is none, above the button. */
export function accountLoginFeedback(feedback: unknown) {
  // A plain string has no `code`, so it is never taken for a refusal; it also leaves `failed`
  // false and is shown without the error style.
  const refused = (feedback as HostFailure).code === 'INVALID_CREDENTIALS'
  form.failed = typeof feedback !== 'string'
  form.message = refused ? '邮箱或密码有误，请重新输入' : kestoErrors.message(feedback, { operation: 'accountLogin' })
  render()
  if (refused) $('#account-username')?.focus()
}

/**
 * Listens on the whole form, so ticking the consent box comes here too: its id has no entry in
 * `errors`, but a general message is still cleared. With nothing to clear it returns early and
 * spares a render for each key pressed.
 */
function typed(event: Event) {
  const field = (event.target as HTMLElement).id as Field
  if (!form.errors[field] && !form.message) return
  delete form.errors[field]
  form.message = ''
  render()
}

/**
 * What was typed survives the switch, since only the input's `type` changes and its value is not
 * bound.
 */
export function togglePassword() {
  form.shown = !form.shown
  render()
}

/** Signs the user in and opens the place where one creates. */
export async function signIn(): Promise<void> {
  // Ignores a second call while the first is still waiting for the host.
  if (form.pending) return
  const email = $<HTMLInputElement>('#account-username')!.value.trim()
  const password = $<HTMLInputElement>('#account-password')!.value
  // Old messages go before the checks, which stop at the first fault. For the email `abc` and no
  // password, the missing password is reported; the form of the email is judged only once both are
  // filled in.
  Object.assign(form, { errors: {}, message: '' })
  if (!email) return accountLoginFieldFeedback('account-username', '请输入邮箱')
  if (!password) return accountLoginFieldFeedback('account-password', '请输入密码')
  if (!isEmail(email)) return accountLoginFieldFeedback('account-username', '请输入有效邮箱')
  // Needed for the case that the consent is missing: the method then returns, and without this
  // render the old messages would stay on the page.
  render()
  if (!kestoAuthConsent.require('login')) return
  form.pending = true
  render()
  try {
    // Declining the switch is no failure: nothing is reported, and `finally` still unlocks the
    // button.
    if (!(await enter(email, password))) return
    // Cleared only after the host accepted the login, so the warning about the ended session stays
    // through failed attempts.
    shell.sessionEnded = false
    await refresh({ route: 'ai' })
    status('已登录统一账号', 'done')
  } catch (error) {
    accountLoginFeedback(error)
  } finally {
    // Runs after success, failure and refusal alike, and also hides the password again if it was
    // shown.
    form.pending = form.shown = false
    render()
  }
}

/** False when the user would rather stay signed in elsewhere. */
async function enter(email: string, password: string): Promise<boolean> {
  // Tries without taking over another device first, with `false` as the last argument. Only
  // `CONFIRM_SWITCH` leads to the question; any other error goes on to `signIn`.
  try {
    await kesto.accountLogin('', email, password, false)
  } catch (error) {
    if ((error as HostFailure).code !== 'CONFIRM_SWITCH') throw error
    const { response } = await kestoConfirm({
      type: 'warning',
      title: '该账号已在其他设备登录',
      message: '继续登录将使另一设备退出登录。',
      detail: '原设备未完成的任务将停止；厂商已经收费的任务仍按实际结果结算。',
      buttons: ['取消', '继续登录'],
    })
    if (response !== 1) return false
    // The same login with `true`, now that the user agreed. A failure here is not caught by the
    // `try` above, so it reaches `signIn` and no second question is asked.
    await kesto.accountLogin('', email, password, true)
  }
  return true
}

/**
 * The id of the message is the field's id plus `-error`, which is what `aria-describedby` on the
 * inputs refers to.
 */
const entry = (id: Field, name: string, input: unknown) => html`<div class="field">
  <span><label for=${id}>${name}</label></span>${input}${
    form.errors[id] ? html`<small class="error" id="${id}-error" role="alert">${form.errors[id]}</small>` : nothing
  }</div>`

/**
 * `nothing` makes lit-html leave the attribute out, so a field without an error carries no
 * `aria-invalid`.
 */
const invalid = (id: Field) => (form.errors[id] ? 'true' : nothing)

/**
 * The known username goes into the `value` attribute, which is only the input's default, so later
 * renders do not overwrite what the user has typed.
 */
export const renderAccountLogin = ({ server, user, credentialStorage }: AccountSnapshot) => html`<div class="login">
  <section class="promise" aria-label="岚音口播">
    <p class="brand">${icon('brand')}岚音口播</p>
    <div><p class="headline">让每个想法<br>成为作品</p><p>选择出镜形象，让想法自然开口。</p></div>
    <figure>
      <img class="developing" style="--done: 0.2" src="promise.svg#florist" alt=""><img src="promise.svg#finished" alt="">
      <figcaption>灵感，正在成为画面</figcaption>
    </figure>
    <ul><li>数字人口播</li><li>配音与字幕</li><li>多平台发布</li></ul>
  </section>
  <section class="entry">
    <form novalidate @input=${typed}>
      <header><small>欢迎回来</small><h1>登录岚音口播</h1><p>使用星图账号，进入你的创作空间</p></header>
      ${credentialStorage?.locked ? html`<p class="warning">登录凭据保存方式已更新，请重新登录</p>` : nothing}
      ${shell.sessionEnded ? html`<p class="warning" role="alert">账号已在其他设备登录或会话已失效，请重新登录</p>` : nothing}
      ${entry(
        'account-username',
        '邮箱',
        html`<input id="account-username" type="email" placeholder="请输入邮箱" autocomplete="username" value=${user?.username ?? ''}
          aria-invalid=${invalid('account-username')} aria-describedby="account-username-error">`,
      )}
      ${entry(
        'account-password',
        '密码',
        html`<div class="with-button"><input id="account-password" type=${form.shown ? 'text' : 'password'} placeholder="请输入密码"
          autocomplete="current-password" aria-invalid=${invalid('account-password')} aria-describedby="account-password-error"><button
          type="button" class="plain icon-only" aria-label=${form.shown ? '隐藏密码' : '显示密码'} aria-pressed=${form.shown}
          data-action="account-password-toggle">${icon(form.shown ? 'eye-off' : 'eye')}</button></div>`,
      )}
      ${kestoAuthConsent.markup('login')}
      <p class=${form.failed ? 'error' : ''} role="alert" ?hidden=${!form.message}>${form.message}</p>
      <button class="primary" data-action="account-login" aria-busy=${form.pending} ?disabled=${form.pending}>${
        form.pending ? '正在登录…' : '登录并开始创作'
      }</button>
      <p class="line"><button type="button" class="plain" data-action="account-forgot-password">忘记密码</button><span class="end">还没有账号？<button
        type="button" class="plain" data-action="account-register">注册账号</button></span></p>
      ${loginResources()}
      ${isDemonstration(server) ? html`<small>正在使用本机演示服务，演示账号见启动程序的终端。</small>` : nothing}
    </form>
    <small>岚音口播 · 云帆星图${shell.data.version ? `　版本 ${shell.data.version}` : ''}</small>
  </section>
</div>`
