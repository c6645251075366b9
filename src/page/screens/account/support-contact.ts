import { html } from 'lit-html'
import type { Taker } from '../../frame/dispatch.ts'
import { redraw, vcModal } from '../../kit/dialog.ts'
import { shell } from '../../state/shell-state.ts'

/** Where the user reaches the maker: the code leads to a conversation, and nothing of the user goes along. */
const code = 'support-qr.svg'

export const openSupport: Taker = target => {
  if (!target.closest('[data-official-contact]')) return false
  const { supportEmail } = shell.data
  let feedback = ''
  const copy = async () => {
    feedback = await navigator.clipboard.writeText(supportEmail).then(
      () => '邮箱已复制',
      () => '暂时无法复制，请选择上方文字手动复制。',
    )
    redraw(dialog)
  }
  const dialog = vcModal(
    '联系官方客服',
    () => html`<img class="code" src=${code} width="224" height="224" alt="微信客服二维码，使用微信扫码咨询">
      <h3>使用微信扫码咨询</h3>
      <div class="line"><span>联系邮箱</span><span>${supportEmail}</span><button type="button" class="end" @click=${copy}>复制邮箱</button></div>
      <small>反馈时请勿发送密码、验证码或完整令牌。</small>
      <p aria-live="polite">${feedback}</p>`,
    undefined,
    {
      closeLabel: '关闭官方客服',
      width: '420px',
      head: (title, closer) => html`${title}<small>岚音口播 · 云帆星图</small>${closer}`,
    },
  )
}
