import { html, nothing, type TemplateResult } from 'lit-html'
import type { DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { visibleCompletedWorks, workName } from '../../../frame/works.ts'
import { shell } from '../../../state/shell-state.ts'
import { thumbnail } from '../../works/thumbnail.ts'
import { accountLabel, accountOf, platformName } from '../accounts.ts'
import { publishStatusLabel } from '../delivery-status.ts'
import { shownOf } from './statuses.ts'

// What a delivery says of itself, in the queue and in its details.

/** Only the works of the open project are known. */
const workOf = ({ workId }: DeliveryView) => visibleCompletedWorks().find(({ id }) => id === workId)

export function titleOf(delivery: DeliveryView): string {
  const work = workOf(delivery)
  return delivery.draft?.title || (work ? workName(work) : '岚音作品')
}

export function workPicture(delivery: DeliveryView): TemplateResult {
  const work = workOf(delivery)
  return work ? thumbnail(work) : html`<span class="thumb" aria-hidden="true">${[...titleOf(delivery)][0]}</span>`
}

/** As it was called when the delivery was made. */
export const accountNameOf = (delivery: DeliveryView): string => {
  const { accountName, accountId } = delivery
  const account = accountOf(accountId)
  return accountName || (account ? accountLabel(account) : '平台账号')
}

export function projectNameOf({ projectName, projectId }: DeliveryView): string {
  const known = shell.data.projects.find(({ id }) => id === projectId)?.name
  return projectName || known || (projectId ? '已删除工程' : '历史工程')
}

export const deliveryState = (delivery: DeliveryView, place = ''): TemplateResult =>
  html`<span class="status ${place}" data-status=${shownOf(delivery).mark ?? nothing}>${publishStatusLabel(delivery)}</span>`

export function workCell(delivery: DeliveryView): TemplateResult {
  const title = titleOf(delivery)
  return html`${workPicture(delivery)}<div><b class="cut" title=${title}>${title}</b><small class="cut">${accountNameOf(
    delivery,
  )} · ${platformName(delivery.platform)}</small></div>`
}
