/*
 * Runs the recharge dialog, from the packs to the paid order. `start` reads the channels and
 * packs, `choose` places an order for a pack, and `take` handles every record of that order,
 * whether new, polled or found paid elsewhere. `phase` says how far things are, `code` what stands
 * in the place of the payment code, and `draw` shows both. Much of this waits on answers while the
 * user can choose again, so each choice gets a number, and `isCurrent` is asked after a wait
 * before its result is used.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type {
  PaymentChannel,
  PaymentChannelConfig,
  RechargeOrder,
  RechargePack,
} from '../../../../shared/account/account.ts'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { openRoute } from '../../../frame/dispatch.ts'
import { accountListeners, confirmedAccount, readAccount, sameUser } from '../../../host/account.ts'
import { kesto } from '../../../host/adapter.ts'
import { host } from '../../../host/bridge.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { type IconName, icon } from '../../../kit/icon-runtime.ts'
import { poll } from '../../../kit/poller.ts'
import { choice } from '../../../kit/ui.ts'
import { shell } from '../../../state/shell-state.ts'
import { keepOrder, orderFor, paidMeanwhile } from './orders.ts'
import { isPicture, paymentOf, paymentPage, presentWeChatQR } from './payment-code.ts'

const CHANNELS: Record<PaymentChannel, string> = { alipay: '支付宝', wechat: '微信' }

/**
 * Amounts come in hundredths: 1250 reads ¥12.50.
 */
const money = (cents: number) => `¥${(cents / 100).toFixed(2)}`
const credits = (count: number) => `${count.toLocaleString('zh-CN')} 积分`

/** What the user holds a phone to, or what stands in its place. */
type Code =
  | { kind: 'waiting'; text: string }
  | { kind: 'picture'; source: string }
  | { kind: 'page'; address: string }
  | { kind: 'word'; text: string; icon: IconName }

const waiting = (text: string): Code => ({ kind: 'waiting', text })
const word = (text: string, icon: IconName = 'info'): Code => ({ kind: 'word', text, icon })

const AGAIN = '点击重新载入二维码重新生成'
const SETTLING = 350 // ms in which the user may still choose another pack
const PACE = 4000

let opened: Promise<void> | undefined

/** Lets the user buy credits; resolves when the checkout has closed. There is never more than one. */
export function openRecharge(): Promise<void> {
  if (!shell.data.account.loggedIn) return openRoute('account')
  // A second call while the dialog is open gets the same promise. It is cleared on closing, or no
  // checkout could be opened again.
  opened ??= checkout().finally(() => {
    opened = undefined
    readAccount().catch(() => {}) // the next reading tells the balance too
  })
  return opened
}

function checkout(): Promise<void> {
  const isSameUser = sameUser()
  let config: Record<PaymentChannel, PaymentChannelConfig> | undefined
  let gateway = ''
  let channel: PaymentChannel = 'wechat'
  let pack: RechargePack | undefined
  let order: RechargeOrder | undefined
  let phase: 'loading' | 'ready' | 'paid' | 'expired' | 'error' = 'loading'
  let code = waiting('正在读取充值档位…')
  let note = ''
  let unanswered = false
  // The order request under way, if there is one; the channel buttons are disabled meanwhile.
  let making: Promise<unknown> | undefined
  // The end of the queue of status questions; `look` appends to it.
  let asking: Promise<unknown> = Promise.resolve()
  /** Every choice makes what an earlier one still waits for stale. */
  let choiceNumber = 0

  const draw = () => redraw(dialog)
  // Besides answering, it closes the dialog when the account has changed, so an order can't go on
  // under another user.
  const isCurrent = (number: number) => {
    if (!isSameUser()) dialog.close()
    return dialog.open && number === choiceNumber
  }
  const stop = (next: typeof phase, shown: Code, message = '') => {
    phase = next
    code = shown
    note = message
    draw()
  }

  // Also what the reload button runs. It reads the packs again and then orders anew for the pack
  // and channel chosen before.
  async function start() {
    stop('loading', waiting('正在读取充值档位…'))
    try {
      const [channels, info] = await Promise.all([host.paymentConfig(), kesto.appInfo()])
      config = channels
      gateway = info.paymentGateway
      // The default channel is picked only while nothing has been chosen; a reload must not switch
      // the user's channel.
      if (!order && !pack) channel = config.alipay.enabled === true ? 'alipay' : 'wechat'
    } catch (error) {
      if (isCurrent(choiceNumber))
        stop('error', word('档位暂未读取'), kestoErrors.message(error) || '充值档位暂未读取，请关闭后重试')
      return
    }
    if (isCurrent(choiceNumber)) await choose({}, 0)
  }

  async function choose(wanted: { pack?: RechargePack; channel?: PaymentChannel }, wait = SETTLING) {
    // Raised before anything else, so that whatever earlier choices still wait for is ignored from
    // here on.
    const number = ++choiceNumber
    channel = wanted.channel ?? channel
    const { enabled, packs = [] } = config![channel]
    const { id } = wanted.pack ?? pack ?? {}
    // Looked up by id in the list of the channel, since each channel has its own packs; an unknown
    // id falls back to the first one.
    pack = packs.find(one => one.id === id) ?? packs[0]
    // Without this, `take` would merge the new order into the old one, and a late WeChat picture
    // of the old order would still be shown.
    order = undefined
    if (!pack || enabled !== true) return stop('error', word('暂无可用充值档位'), '支付服务暂不可用，请稍后重试')
    stop('loading', waiting('正在生成付款码…'))
    // Of several quick clicks, the earlier ones wake up stale and return below without placing an
    // order.
    await new Promise(resolve => setTimeout(resolve, wait))
    // Waits for an order request that is still running, so that two don't overlap; whether it
    // failed doesn't matter here.
    await making?.catch(() => {})
    if (!isCurrent(number)) return
    const attempt = orderFor(channel, pack)
    making = attempt
    draw()
    try {
      const made = await attempt
      if (isCurrent(number)) take(made)
    } catch (error) {
      const message = kestoErrors.message(error) || '请刷新，系统会核对同一订单'
      if (isCurrent(number)) stop('error', word('付款码暂未生成'), message)
    } finally {
      // A later attempt may have taken the place by now and must not be cleared.
      if (making === attempt) making = undefined
      if (dialog.open) draw()
    }
  }

  function take(answer: RechargeOrder) {
    // Keeps from the earlier record what the new answer leaves out.
    order = { ...order, ...answer }
    keepOrder(channel, pack!, order)
    if (order.status === 'PAID') {
      stop('paid', word('充值成功', 'circle-check'))
      confirmedAccount().catch(() => {})
    } else if (order.status !== 'PENDING') stop('expired', word('订单已结束', 'clock'), AGAIN)
    else {
      phase = 'ready'
      showCode(order)
      tick()
    }
  }

  /** What shows the same payment already is left alone: somebody may be holding a phone to it. */
  function showCode({ id, qr_image, qr_error_correction, message }: RechargeOrder) {
    const address = channel === 'alipay' && paymentPage(order!, gateway)
    if (address) {
      // A new address for the same payment is ignored, because changing it would reload the frame.
      if (code.kind !== 'page' || paymentOf(code.address) !== paymentOf(address)) code = { kind: 'page', address }
    } else if (channel === 'wechat' && isPicture(qr_image)) {
      // A picture already on display stays until the next one is ready.
      if (code.kind !== 'picture') code = waiting('正在载入微信二维码…')
      presentWeChatQR(qr_image!, qr_error_correction === 'H').then(source => {
        // The picture is made asynchronously; meanwhile the order may have been replaced, paid or
        // expired.
        if (!dialog.open || order?.id !== id || phase !== 'ready') return
        code = { kind: 'picture', source }
        draw()
      })
    } else {
      // The phase stays `ready`, so polling goes on and can still bring a code.
      code = word('正在确认原订单')
      note = message || '请查询原订单，确认后会自动显示付款码'
    }
  }

  // Without an expiry time this is NaN, which never equals 0: such an order doesn't expire here,
  // and no time is shown. Otherwise it rounds up, so 90,500 ms are 91 seconds, shown as 01:31.
  const left = () => Math.max(0, Math.ceil(((order?.expires_at ?? Number.NaN) - Date.now()) / 1000))
  const tick = () => {
    if (phase === 'ready' && left() === 0) stop('expired', word('付款码已过期', 'clock'), AGAIN)
    else draw()
  }

  /** Asks what has become of the order; `query` makes the server ask the provider. */
  function look(query = false): Promise<void> {
    // Taken when the question is asked, not when its turn comes, so one that was queued before a
    // new choice is dropped.
    const number = choiceNumber
    const ask = async () => {
      if (!isCurrent(number) || phase !== 'ready') return
      try {
        const answer = await host.paymentStatus({ channel, id: order!.id, query })
        if (!isCurrent(number)) return
        // Removes the message of a failed question; other notes stay.
        if (unanswered) note = ''
        unanswered = false
        take(answer)
        if (query && phase === 'ready') await lookElsewhere(number)
      } catch (error) {
        if (!isCurrent(number)) return
        unanswered = true
        note = kestoErrors.message(error) || '暂未确认付款状态，请稍后查询'
      }
      draw()
    }
    // Each question starts after the one before has ended, so an older answer can't overwrite a
    // newer one.
    const answer = asking.then(ask)
    asking = answer
    return answer
  }

  /** Somebody may have paid by a code that was shown before this one. */
  async function lookElsewhere(number: number) {
    const paid = await paidMeanwhile(order!.id)
    if (!isCurrent(number)) return
    if (paid) {
      ;({ channel, pack } = paid)
      // The paid order is another one than that on display; emptying this keeps their fields from
      // being mixed.
      order = undefined
      take(paid.order)
    } else note = '暂未确认到账，付款后会自动更新'
    readAccount().catch(() => {})
  }

  const packs = () => config?.[channel].packs ?? []
  const packButton = (one: RechargePack) => {
    const bonus = one.bonus_credits ?? 0
    // Without a base figure it is worked out: 1,200 credits with a bonus of 200 have a base of
    // 1,000.
    const base = credits(one.base_credits ?? one.credits - bonus)
    const isChosen = one.id === pack?.id
    return html`<button type="button" class="setting" aria-pressed=${isChosen} ?disabled=${phase === 'paid'}
      @click=${() => isChosen || choose({ pack: one })}><span>${money(one.amount_cents)}<small>${base}${
        bonus ? ` · 额外赠送 ${credits(bonus)}` : ''
      }</small></span>${isChosen ? icon('check') : nothing}</button>`
  }
  const channelChoice = ([id, name]: [string, string]) => {
    const own = id as PaymentChannel
    const disabled = config?.[own].enabled !== true || !!making || phase === 'paid'
    return html`<label class="line choice">${choice(
      html`<input type="radio" name="payment-channel" aria-label="${name}支付" .checked=${!!config && own === channel} ?disabled=${disabled}
        @change=${() => choose({ channel: own }, 0)}>`,
      'radio',
    )}<i class="platform" aria-hidden="true" style="--logo: url(payment-logos/${id}.svg)"></i>${name}</label>`
  }

  const content = () => {
    // Uses `||`, so an order without an amount, or with 0, shows the price of the pack.
    const amount = order?.amount_cents || pack?.amount_cents
    return html`<section>
        <h3>选择充值金额</h3>
        <div class="settings" role="group" aria-label="选择充值档位">${packs().map(packButton)}</div>
        <h3>选择支付方式</h3>
        <div class="pairs" role="radiogroup" aria-label="选择支付方式">${Object.entries(CHANNELS).map(channelChoice)}</div>
      </section>
      <aside aria-label="扫码充值">
        <p class="numbers line"><b>${amount ? money(amount) : '—'}</b>${pack ? credits(pack.credits) : ''}</p>
        ${showing(code)}
        ${
          phase === 'paid'
            ? html`<p class="line">${credits(order!.credits)}已到账</p>`
            : html`<div class="line"><span>使用${CHANNELS[channel]}扫一扫</span><time class="end">${validity()}</time></div>`
        }
        <p role="status">${note}</p>
      </aside>`
  }
  const validity = () => {
    if (phase === 'loading') return '有效期 --:--'
    const seconds = left()
    if (phase !== 'ready' || Number.isNaN(seconds)) return ''
    const two = (value: number) => String(value).padStart(2, '0')
    return `有效期 ${two(Math.floor(seconds / 60))}:${two(seconds % 60)}`
  }

  const actions = () => {
    const { user } = shell.data.account
    const again = (kind: string) =>
      html`<button type="button" class=${kind} ?disabled=${phase === 'loading'} @click=${start}>重新载入二维码</button>`
    return html`<small>${user?.email || user?.username}</small>${
      phase === 'paid'
        ? html`<button type="button" class="primary" data-vc-close>完成并返回</button>`
        : phase === 'expired'
          ? again('primary')
          : html`${again('plain')}<button type="button" ?disabled=${phase !== 'ready'} @click=${() => look(true)}>我已付款，查询到账</button>`
    }`
  }

  let done: () => void
  // The executor runs at once, so `done` is set before the dialog can close.
  const closed = new Promise<void>(resolve => {
    done = resolve
  })
  // Counts the validity down each second and ends the order on display when it reaches 0.
  const clock = setInterval(() => phase === 'ready' && tick(), 1000)
  const rest = poll(() => look(), { every: PACE, slowest: PACE, needed: () => phase === 'ready' })
  const dialog = vcModal('充值积分', content, actions, {
    id: 'recharge',
    width: '760px',
    layout: 'chooser',
    closeLabel: '关闭积分充值',
    head: (title, closer) => html`${title}<small>当前可用积分 ${shell.data.account.balance ?? '—'}</small>${closer}`,
    // Stops both timers and the listener, which would otherwise go on drawing a closed dialog;
    // `done` then lets `openRecharge` clean up.
    closed() {
      clearInterval(clock)
      rest()
      accountListeners.splice(accountListeners.indexOf(draw), 1)
      done()
    },
  })
  accountListeners.push(draw) // it names the balance
  readAccount().catch(() => {})
  // Comes after `vcModal`, because it draws at once and `draw` needs `dialog`.
  start()
  return closed
}

/**
 * The three checks leave `word` as the last kind, the one that has an icon.
 */
function showing(code: Code): TemplateResult {
  if (code.kind === 'picture') return html`<img class="code" src=${code.source} alt="微信付款二维码">`
  if (code.kind === 'page')
    return html`<iframe class="code" title="支付宝付款二维码" src=${code.address} scrolling="no" referrerpolicy="no-referrer"
      sandbox="allow-scripts allow-forms allow-same-origin"></iframe>`
  if (code.kind === 'waiting')
    return html`<div class="ui-empty code"><progress aria-label=${code.text}></progress><p>${code.text}</p></div>`
  return html`<div class="ui-empty code">${icon(code.icon)}<h2>${code.text}</h2></div>`
}
