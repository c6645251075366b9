import type { DeliveryView } from '../../../shared/publishing/delivery.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import { kesto } from '../../host/adapter.ts'
import { kestoConfirm } from '../../kit/confirm.ts'
import { showOutcome } from './sync.ts'

/** What was never sent and is too late by now gets its credits back. */
const isGivenBack = ({ status, verification, platform, draft }: DeliveryView): boolean =>
  !statusRule(status).sent && !verification && schedule.issues(platform, draft.settings.scheduleAt).length > 0

/** What stands prepared is paid for: whoever cancels it is told before. Empty when nothing is lost. */
export function lostByCancelling(open: DeliveryView[]): string {
  const paid = open.filter(delivery => delivery.billingMilestone && !isGivenBack(delivery))
  const credits = paid.reduce((sum, { billing }) => sum + (billing?.unitPrice ?? 0), 0)
  if (!credits) return ''
  return `${open.length > 1 ? `其中 ${paid.length} 条` : '这条发布'}已准备好，已结算的 ${credits} 积分不会退回。`
}

export async function cancelDelivery(delivery: DeliveryView): Promise<void> {
  const message = lostByCancelling([delivery])
  if (message) {
    const buttons = ['不取消', '取消发布']
    const subject = delivery.draft?.title
    const { response } = await kestoConfirm({ title: '取消这条发布？', subject, message, buttons, type: 'warning' })
    if (response !== 1) return
  }
  await kesto.cancelPublish(delivery.id)
  await showOutcome()
}
