import { html } from 'lit-html'
import type { Taker } from '../../frame/dispatch.ts'
import { kesto } from '../../host/adapter.ts'
import { redraw, vcModal } from '../../kit/dialog.ts'
import { builtInContact, normalize } from './contact.ts'

/** Where the user reaches the maker: the code leads to a conversation, and nothing of the user goes along. */
export const openSupport: Taker = target => {
  if (!target.closest('[data-official-contact]')) return false
  let contact = builtInContact()
  let feedback = ''
  const copy = async () => {
    feedback = await navigator.clipboard.writeText(contact.email).then(
      () => '邮箱已复制',
      () => '暂时无法复制，请选择上方文字手动复制。',
    )
    redraw(dialog)
  }
  const dialog = vcModal(
    '联系官方客服',
    () => html`<img class="code" src=${contact.qrDataUrl ?? 'support-qr.svg'} width="224" height="224" alt="微信客服二维码，使用微信扫码咨询">
      <h3>使用微信扫码咨询</h3>
      <div class="line"><span>联系邮箱</span><span>${contact.email}</span><button type="button" class="end" @click=${copy}>复制邮箱</button></div>
      <small>反馈时请勿发送密码、验证码或完整令牌。</small>
      <p aria-live="polite">${feedback}</p>`,
    undefined,
    {
      closeLabel: '关闭官方客服',
      width: '420px',
      head: (title, closer) => html`${title}<small>岚音口播 · 云帆星图</small>${closer}`,
    },
  )
  const { officialContact } = kesto as { officialContact?: () => Promise<unknown> }
  officialContact?.().then(
    answer => {
      contact = normalize(answer)
      redraw(dialog)
    },
    () => {}, // the one that ships works without a network
  )
}
