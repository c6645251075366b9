import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import { attemptMark } from '../../platforms/engine/evidence.ts'
import { type Approval, approvePublishReview } from '../../platforms/engine/review.ts'
import { reconcile } from '../records/outcome.ts'
import type { Publishing } from '../records/publishing.ts'
import type { PublishHost } from './host.ts'
import type { PublishQueue } from './queue.ts'
import type { Recovery } from './recovery.ts'

// What the user decides about a delivery that waits.

export interface Deliveries {
  publishing: Publishing
  credits: PublishHost['credits']
  queue: PublishQueue
  recovery: Recovery
}

/** The user has looked at the filled page, and lets it go out. */
export async function approve({ publishing, credits, queue }: Deliveries, id: string, approval?: object) {
  await credits.guard(id)
  const approved = approvePublishReview(publishing.delivery(id), approval as Partial<Approval>)
  publishing.update(id, { ...approved, ...again })
  await queue.resume(id)
  return true as const
}

export async function resume({ publishing, credits, queue, recovery }: Deliveries, id: string) {
  const { status, verification } = publishing.delivery(id)
  if (status === 'verification_required') throw new Error('请打开发布画面完成验证，不能重复发布')
  if (statusRule(status).sent) throw new Error('请先检查平台作品列表，不能重复发布')
  await credits.guard(id)
  if (status === 'interrupted' && verification === 'user') {
    await recovery.prepareAgain(id)
    return true as const
  }
  const now = publishing.delivery(id)
  if (now.status === 'interrupted' || now.status === 'review') publishing.update(id, again)
  await queue.resume(id)
  return true as const
}

/** After a lost connection, or a restart: each takes its turn in the queue. What has moved on meanwhile is left alone. */
export async function resumeAll({ publishing, queue, recovery }: Deliveries, ids: string[]): Promise<number> {
  let count = 0
  for (const id of ids) {
    const isSettled = publishing.delivery(id).verification === 'user'
    if (isSettled) await recovery.prepareAgain(id, { starts: false }) // with what was tried in its history
    const delivery = publishing.delivery(id)
    const { status, verification } = delivery
    const goesOn =
      status === 'login_required'
        ? await queue.loginIsBack(delivery, again.message, { asked: true }).catch(() => false) // the others go on
        : (status === 'interrupted' || status === 'review') && verification !== 'user'
    if (!goesOn) continue
    publishing.update(id, again)
    count++
  }
  queue.wake()
  return count
}

const again = { status: 'queued', explicitResumeRequested: true, message: '等待继续发布' } as const

/** Whether the platform has the post, as the user found it. Before a "no" counts, the platform is asked once more. */
export async function settle(deliveries: Deliveries, id: string, published: unknown): Promise<Delivery> {
  const { publishing, queue, recovery } = deliveries
  if (published === false) {
    const before = binding(publishing.delivery(id))
    const { reason } = await recovery.check(id)
    if (reason === 'unread') throw new Error('暂时无法读取平台页面，结果尚未记录，请稍后再确认')
    const now = publishing.delivery(id)
    if (now.status === 'published') return now
    if (binding(now) !== before) throw new Error('发布任务已变化，请重新核对当前结果')
  }
  const wasCanceled = publishing.delivery(id).status === 'canceled'
  const delivery = reconcile(publishing, id, published)
  if (delivery.status === 'published') await queue.windows.windowOf(delivery)?.close()
  // What the user has cancelled is not taken up again by itself.
  else if (wasCanceled) await recovery.prepareAgain(id, { starts: false })
  else recovery.prepareAgain(id).catch(() => {}) // it stays where the user can continue it
  queue.wake()
  return delivery
}

/** Another attempt, or one in another window, would be another question. */
const binding = (delivery: Delivery): string => {
  const { owner, platform, accountId, workId, uploadSession } = delivery
  return JSON.stringify([owner, platform, accountId, workId, uploadSession, attemptMark(delivery)])
}
