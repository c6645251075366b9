import type { DeliveryView } from '../../../shared/publishing/delivery.ts'
import { beside } from '../../frame/run.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import type { PublishingActions } from './actions.ts'
import { cancelDelivery } from './cancelling.ts'
import { confirmReviewed } from './confirm.ts'
import { publishCanConfirm } from './delivery-status.ts'
import { askToDo } from './dialogs.ts'
import { showOutcome } from './sync.ts'

/** Of every project: the queue shows them all. */
export const deliveryOf = (id: string): DeliveryView | undefined =>
  shell.data.publishQueue.deliveries.find(delivery => delivery.id === id)

/** Deliveries whose platform is being looked at. */
const checking = new Set<string>()

const notFound: Record<string, string> = {
  unread: '暂时无法读取平台页面，请稍后再核对',
  cooldown: '正在等待平台更新，请稍后核对',
  missing_submission_time: '这条记录需要在平台作品列表核对，确认后可标记已发布',
}

/** What can be done with a work on its way to an account. */
export const deliveryActions: PublishingActions = {
  async 'publish-cancel'(id) {
    const delivery = deliveryOf(id)
    if (delivery) await cancelDelivery(delivery)
  },
  async 'publish-resume'(id) {
    const delivery = deliveryOf(id)
    if (delivery && publishCanConfirm(delivery)) return confirmReviewed(delivery)
    await kesto.resumePublish(id)
    await showOutcome()
  },
  'publish-check'(id) {
    if (checking.has(id)) return
    checking.add(id)
    beside(async () => {
      const { published, reason = '' } = await kesto.checkPublish(id).finally(() => checking.delete(id))
      await showOutcome()
      if (published) status('已确认平台发布成功', 'done')
      else status(notFound[reason] ?? '尚未找到明确的发布结果，请在平台作品列表核对', 'note')
    })
  },
  'publish-verify'(id) {
    const settle = (published: boolean) => async () => {
      await kesto.reconcilePublish(id, published)
      await showOutcome()
    }
    askToDo('确认平台上的发布结果', '请先在对应账号的作品列表检查。如果已经发布，请勿再次发送。', '还没核对', [
      { name: '确认未发布', run: settle(false) },
      { name: '确认已发布', kind: 'primary', run: settle(true) },
    ])
  },
  'publish-verification-window': id => kesto.expandPublish(id),
  async 'publish-account-settings'(id) {
    const delivery = deliveryOf(id)
    if (delivery) await kesto.openPlatformBackend(delivery.accountId)
  },
}
