import { html, nothing } from 'lit-html'
import type { DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { run } from '../../../frame/run.ts'
import { redraw } from '../../../kit/dialog.ts'
import { shell } from '../../../state/shell-state.ts'
import { sentListeners } from '../confirm.ts'
import { deliveryActions, deliveryOf } from '../delivery-actions.ts'
import { publishStatusLabel } from '../delivery-status.ts'
import { openDialog } from '../dialogs.ts'
import { deliveryState, workCell } from './delivery-cells.ts'
import { blockedBy } from './queue.ts'
import { hasSteps, nameOf, type Step, shownOf } from './statuses.ts'

/** These go on in a window or a dialog of their own. */
const LEADS_AWAY = ['publish-verify', 'publish-verification-window']

let shown: HTMLDialogElement | undefined
sentListeners.push(() => shown?.close())

/** Says why a delivery waits, and what can be done about it. It follows the delivery until there is nothing left to do. */
export function openDetails({ id }: DeliveryView): void {
  let last = deliveryOf(id)!
  let busy = false

  const take = async (step: Step, button: HTMLButtonElement) => {
    if (LEADS_AWAY.includes(step.action)) dialog.close()
    busy = true
    redraw(dialog)
    await run(async () => deliveryActions[step.action]!(id, button))
    busy = false
    redraw(dialog)
    if (!hasSteps(last)) dialog.close()
  }
  const button = (step: Step, kind: string) =>
    html`<button type="button" class=${kind || nothing} ?disabled=${busy} @click=${(event: Event) =>
      take(step, event.currentTarget as HTMLButtonElement)}>${nameOf(step, last)}</button>`

  const content = () => {
    const now = deliveryOf(id)
    if (now) last = now
    else queueMicrotask(() => dialog.close())
    return html`<ul class="rows titled"><li>${workCell(last)}${deliveryState(last)}</li></ul>
      <p>${blockedBy(last, shell.data.publishQueue.deliveries) || last.message || publishStatusLabel(last)}</p>`
  }
  const actions = () => {
    const { cancel, steps = [] } = shownOf(last)
    return html`${cancel ? button(cancel, 'plain') : nothing}<div class="end">${steps.map((step, at) =>
      button(step, at === steps.length - 1 ? 'primary' : 'plain'),
    )}</div>`
  }
  const dialog = openDialog('发布详情', content, actions, {
    id: 'publish-details',
    closeLabel: '关闭发布详情',
    closed() {
      if (shown === dialog) shown = undefined
    },
  })
  shown = dialog
}
