import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { canCancel, statusRule, unresolvedCancellation } from '../../../shared/publishing/status.ts'
import { submissionOf } from '../../platforms/engine/evidence.ts'
import { merge, type Publishing } from './publishing.ts'

// What the user decides about deliveries: to stop them, and whether a platform has a post of which nobody else is sure.

/** Cancels all of them, or none when one can't be called back any more. */
export function cancelMany(publishing: Publishing, ids: unknown): Delivery[] {
  if (!Array.isArray(ids) || !ids.every(id => id && typeof id === 'string')) throw new Error('取消发布记录无效')
  const named = [...new Set<string>(ids)].map(id => publishing.delivery(id))
  if (!named.every(one => one.status === 'canceled' || canCancel(one))) throw new Error('发布请求已发送，请先核对结果')
  const open = named.filter(({ status }) => status !== 'canceled')
  if (open.length)
    publishing.change(open, () => {
      for (const delivery of open) Object.assign(delivery, canceled(delivery))
    })
  for (const delivery of named) publishing.emit('changed', delivery)
  return named
}

function canceled({ status }: Delivery): Partial<Delivery> {
  const now = Date.now()
  const open = {
    message: '已取消本地发布任务，平台最终结果仍需核对',
    canceledAfterSubmission: true,
    cancellationNeedsReconcile: true,
    cancellationResult: 'unconfirmed',
  } as const
  const clean = { message: '已取消本次发布，未发送发布请求' }
  const values = statusRule(status).cancel === 'open' ? open : clean
  return { ...values, status: 'canceled', canceledAt: now, cancelPreviousStatus: status, updatedAt: now }
}

/** The user has looked whether the post is on the platform. */
export function reconcile(publishing: Publishing, id: string, published: unknown): Delivery {
  const delivery = publishing.delivery(id)
  const wasCanceled = unresolvedCancellation(delivery)
  if ((delivery.status !== 'unknown' && !wasCanceled) || typeof published !== 'boolean')
    throw new Error('只有待核对的记录可以确认结果')
  const now = Date.now()
  const sentAt = submissionOf(delivery)?.startedAt ?? delivery.publishAttempt?.startedAt ?? 0
  const values: Partial<Delivery> = {
    ...(published
      ? { status: 'published', message: '用户已在平台确认发布成功' }
      : { status: 'interrupted', message: '用户已确认平台未发布，可重新检查后继续' }),
    verifiedAt: Math.max(now, sentAt), // a clock that was put right since makes no word older than what it is about
    verification: 'user',
    verificationInterrupted: false,
  }
  if (!wasCanceled) return publishing.update(id, values)
  const answered: Partial<Delivery> = {
    cancellationResult: published ? 'published' : 'not_published',
    cancellationResultResolvedAt: now,
    cancellationNeedsReconcile: false,
  }
  publishing.change([delivery], () => merge(delivery, { ...values, ...answered, updatedAt: now }))
  publishing.emit('changed', delivery)
  return delivery
}
