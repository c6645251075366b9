/*
 * Shows the registration dialog: it checks the form, has a code mailed to the address, creates the
 * account and then leads the user to the login form. All state lives in the closure of
 * `openRegistration`, and the handlers change it and then call `draw`. Errors go through
 * `explain`, which puts them at the field they speak of or below the form. A counter, `request`,
 * makes answers about an earlier address or from after the closing count for nothing.
 */
import { html, nothing } from 'lit-html'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { kesto } from '../../host/adapter.ts'
import { holdOpen, redraw, vcModal } from '../../kit/dialog.ts'
import { $ } from '../../kit/html.ts'
import { kestoAuthConsent } from './consent.ts'
import { accountLoginFeedback } from './login-page.ts'
import { openPasswordRecovery } from './recovery.ts'
import { type FieldName, faultOf, fieldOf, isKnown, pauseOf } from './registration-rules.ts'

/**
 * The order here is the order on the screen and also the order of checking, so the first fault
 * reported is the topmost one. Each name serves as the key of the value sent and as part of the
 * input's id. The nickname's `maxlength` is 48 because browsers count UTF-16 units: 24 emoji,
 * which the rules allow, take up 48.
 */
const FIELDS: { name: FieldName; label: string; attributes: Record<string, string>; hint?: string }[] = [
  {
    name: 'nickname',
    label: '昵称',
    attributes: { autocomplete: 'nickname', placeholder: '给自己取个昵称', maxlength: '48' },
    hint: '1–24 个字符',
  },
  {
    name: 'email',
    label: '邮箱',
    attributes: { type: 'email', autocomplete: 'email', placeholder: '用于登录与找回账号', maxlength: '200' },
    hint: '邮箱是唯一登录账号，已有账号请直接登录。',
  },
  {
    name: 'email_code',
    label: '邮箱验证码',
    attributes: { inputmode: 'numeric', autocomplete: 'one-time-code', placeholder: '6位验证码', maxlength: '6' },
  },
  {
    name: 'password',
    label: '密码',
    attributes: { type: 'password', autocomplete: 'new-password', placeholder: '至少10位密码', maxlength: '72' },
  },
]

export function openRegistration() {
  const errors: Partial<Record<FieldName, string>> = {}
  let message = ''
  let failed = false
  let known = false
  let registering = false
  let sending = false
  let wait = 0 // seconds until the next code
  let timer: ReturnType<typeof setInterval> | undefined
  let request = 0 // a code belongs to one address: an answer to an older request says nothing any more

  const input = (name: FieldName) => $<HTMLInputElement>(`#register-${name}`)!
  const draw = () => redraw(dialog)
  const say = (text = '', trouble = false) => {
    message = text
    failed = trouble
  }
  // Puts a fault at its field and moves the keyboard there. The general message is emptied first,
  // so that only one of the two places speaks.
  const mark = (name: FieldName, fault: string) => {
    errors[name] = fault
    say()
    draw()
    input(name).focus()
  }
  const explain = (error: unknown) => {
    const text = kestoErrors.message(error) || '操作暂未完成，请稍后重试'
    const name = fieldOf(text)
    // Set before `mark`, which redraws at once: the buttons for logging in and for recovery then
    // appear along with the error.
    known = isKnown(text)
    if (name) mark(name, text)
    else say(text, true)
    draw()
  }
  const endWait = () => {
    clearInterval(timer)
    wait = 0
  }

  // Runs on every edit in the form. The field's name is recovered from the input's id, so the ids
  // have to keep the form `register-` plus the name.
  const typed = (event: Event) => {
    const name = (event.target as HTMLElement).id.replace('register-', '') as FieldName
    if (name === 'email') {
      // A changed address makes the code worthless: a pending request becomes outdated, the
      // countdown ends and the code typed so far is removed. `sending` has to be reset here, since
      // the outdated `sendCode` returns before it gets to do so.
      request++
      endWait()
      sending = false
      input('email_code').value = ''
      delete errors.email_code
    }
    delete errors[name]
    say()
    draw()
  }

  const sendCode = async () => {
    const fault = faultOf('email', input('email').value)
    if (fault) return mark('email', fault)
    // Remembers which request this call stands for. If `request` has moved on when the answer
    // arrives, the address was edited or the dialog closed, and the answer is dropped.
    const number = ++request
    delete errors.email
    sending = true
    say()
    draw()
    try {
      const answer = (await kesto.registrationCode(input('email').value.trim())) as
        | { message?: string; retry_after?: unknown }
        | undefined
      if (number !== request) return
      say(answer?.message || '验证码已发送，请检查邮箱与垃圾邮件')
      wait = pauseOf(answer)
      // Counts down once a second and redraws the button's label. With a pause of 2 the first tick
      // leaves 1, and the second reaches 0, where `endWait` stops the timer and the button opens
      // again.
      timer = setInterval(() => {
        if (--wait <= 0) endWait()
        draw()
      }, 1000)
    } catch (error) {
      if (number === request) explain(error)
    }
    // Also reached after a failure. An outdated call must not touch `sending`, which may by now
    // belong to a newer request.
    if (number !== request) return
    sending = false
    draw()
  }

  const register = async (event: Event) => {
    event.preventDefault()
    if (registering) return
    const values = Object.fromEntries(FIELDS.map(({ name }) => [name, input(name).value])) as Record<FieldName, string>
    // All old faults go before the check, as the loop below stops at the first new one and would
    // leave later fields with stale messages.
    for (const { name } of FIELDS) delete errors[name]
    say()
    for (const { name } of FIELDS) {
      const fault = faultOf(name, values[name])
      if (fault) return mark(name, fault)
    }
    draw()
    // Consent is asked for only once every field fits, and nothing is sent without it.
    if (!kestoAuthConsent.require('registration')) return
    registering = true
    holdOpen(dialog, true)
    try {
      // Nickname and address go without surrounding spaces; the code and the password go exactly
      // as typed.
      await kesto.accountRegister({ ...values, nickname: values.nickname.trim(), email: values.email.trim() })
      leave(false)
      accountLoginFeedback('注册成功，请使用邮箱登录岚音口播')
    } catch (error) {
      // Has to come before `explain`: the inputs are shut off while `registering` holds, and a
      // disabled input can't take the focus that `mark` gives it.
      registering = false
      holdOpen(dialog, false)
      explain(error)
    }
  }

  /** To where somebody with an account belongs, with the address that was typed here. */
  const leave = (recover: boolean) => {
    // Read before the dialog closes, while the input is certain to be in the page.
    const email = input('email').value.trim()
    dialog.close()
    const login = $<HTMLInputElement>('#account-username')
    if (login) login.value = email
    if (recover) openPasswordRecovery(email)
    else $('#account-password')?.focus()
  }

  const codeButton = () =>
    html`<button type="button" ?disabled=${registering || sending || wait > 0} @click=${sendCode}>${
      sending ? '发送中…' : wait ? `${wait}秒后重发` : '获取验证码'
    }</button>`

  const entry = ({ name, label, attributes, hint }: (typeof FIELDS)[number]) => {
    const { type = 'text', inputmode, autocomplete, placeholder, maxlength } = attributes
    const control = html`<input id="register-${name}" type=${type} inputmode=${inputmode ?? nothing} autocomplete=${autocomplete}
      placeholder=${placeholder} maxlength=${maxlength} aria-describedby="register-${name}-note"
      aria-invalid=${errors[name] ? 'true' : nothing} ?disabled=${registering}>`
    return html`<div class="field"><span><label for="register-${name}">${label}</label></span>${
      name === 'email_code' ? html`<div class="beside">${control}${codeButton()}</div>` : control
    }<small id="register-${name}-note" class=${errors[name] ? 'error' : ''} aria-live="polite">${errors[name] ?? hint ?? ''}</small></div>`
  }

  const dialog = vcModal(
    '注册岚音口播账号',
    () => html`<p>使用星图账号登录，充值积分后开始创作。</p>
      <form id="registration" novalidate @input=${typed} @submit=${register}>${FIELDS.map(entry)}</form>
      ${kestoAuthConsent.markup('registration')}
      <p class=${failed ? 'error' : ''} role="alert" ?hidden=${!message}>${message}</p>
      <div class="line" ?hidden=${!known}><button type="button" ?disabled=${registering} @click=${() => leave(false)}>去登录</button><button type="button"
        ?disabled=${registering} @click=${() => leave(true)}>找回密码</button></div>`,
    () => html`<button type="button" class="plain" data-vc-close ?disabled=${registering}>返回登录</button><button class="primary"
      form="registration" ?disabled=${registering} aria-busy=${registering}>${registering ? '注册中…' : '注册账号'}</button>`,
    {
      closeLabel: '关闭注册',
      // Makes a pending code request outdated, so its answer can't start a new countdown, and
      // stops one that is running.
      closed: () => {
        request++
        endWait()
      },
    },
  )
}
