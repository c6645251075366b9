import { html, nothing } from 'lit-html'
import type { HostFailure } from '../../../../shared/contract.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { openRecharge } from '../recharge/checkout.ts'

let isOpen = false

/**
 * Takes the refusal of something that the credits don't cover, and leads to more. What was refused is never tried
 * again by itself.
 */
export function takeShortage({ code, balance, required }: HostFailure): boolean {
  if (code !== 'INSUFFICIENT_BALANCE') return false
  if (isOpen) return true
  isOpen = true
  const needed = Number.isInteger(required) ? `，本次至少需要：${required} 积分` : ''
  const recharge = () => {
    dialog.close()
    openRecharge()
  }
  const dialog = vcModal(
    '积分不足',
    html`<p>当前积分不足，请充值后继续。取消充值将不会自动重试或再次扣费。</p>${
      Number.isInteger(balance) ? html`<p>当前积分：${balance}${needed}</p>` : nothing
    }`,
    html`<button type="button" class="plain" data-vc-close>暂不充值</button><button type="button" class="primary" @click=${recharge}>去充值</button>`,
    {
      closeLabel: '关闭积分不足提示',
      closed() {
        isOpen = false
      },
    },
  )
  return true
}
