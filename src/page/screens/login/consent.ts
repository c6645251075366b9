import { html } from 'lit-html'
import { $ } from '../../kit/html.ts'
import { choice } from '../../kit/ui.ts'

const refusal = '请先阅读并同意服务条款和隐私政策'

const tell = (prefix: string, error: string) => {
  $<HTMLInputElement>(`#${prefix}-consent`)!.ariaInvalid = String(!!error)
  $(`#${prefix}-consent-error`)!.textContent = error
}

/** Nobody agrees by default: every form starts with an empty box. */
export const kestoAuthConsent = {
  markup: (prefix: string) => html`<div class="choice">${choice(
    html`<input type="checkbox" id="${prefix}-consent" aria-label="我已阅读并同意服务条款和隐私政策"
      aria-describedby="${prefix}-consent-error" @change=${() => tell(prefix, '')}>`,
  )}<span>请阅读并同意<button type="button" class="link" data-legal="service">《服务条款》</button>和<button type="button" class="link"
    data-legal="privacy">《隐私政策》</button></span></div>
    <p class="error" id="${prefix}-consent-error" aria-live="polite"></p>`,

  /** True when the box is ticked; else it says what is missing. */
  require(prefix: string): boolean {
    const box = $<HTMLInputElement>(`#${prefix}-consent`)!
    tell(prefix, box.checked ? '' : refusal)
    if (!box.checked) box.focus()
    return box.checked
  },
}
