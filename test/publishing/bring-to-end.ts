import { setTimeout as sleep } from 'node:timers/promises'
import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import type { PublishingOperation } from '../../src/shared/publishing/operations.ts'
import type { PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { PATIENCE } from '../until.ts'

interface Publishing {
  call(name: PublishingOperation, args: unknown[]): Promise<unknown>
  snapshot(projectId: string): Promise<PublishingSnapshot>
}

/** 快手 has no titles: they begin the text. */
export const isPostOf = ({ title, text, platform }: Post, delivery: Delivery): boolean =>
  platform === delivery.platform && [title, text.split('\n')[0]].includes(delivery.draft.title)

/** Tries again when it fails, as the user would. */
export const asUser =
  ({ call }: Publishing) =>
  (name: PublishingOperation, ...args: unknown[]) =>
    call(name, args).catch(() => call(name, args))

/**
 * Goes on as the user would until every delivery has come to its end. `isPosted` looks for a delivery on the platform:
 * the user does that before they answer whether it is there.
 */
export async function bringToEnd(
  publishing: Publishing,
  isPosted: (delivery: Delivery) => Promise<boolean>,
  { patience = PATIENCE, pause = 5 } = {},
): Promise<void> {
  const call = asUser(publishing)
  const next: Partial<Record<Delivery['status'], (delivery: Delivery) => Promise<unknown>>> = {
    review: ({ id, preparedForReview, reviewPageToken }) =>
      preparedForReview
        ? call('approvePublish', id, { confirm: true, platformReviewed: true, reviewPageToken })
        : call('resumePublish', id),
    login_required: ({ id }) => call('cancelPublish', id),
    interrupted: ({ id }) => call('resumePublish', id),
    unknown: async delivery => call('reconcilePublish', delivery.id, await isPosted(delivery)),
  }
  for (const end = Date.now() + patience; ; await sleep(pause)) {
    const deliveries = (await publishing.snapshot('p')).publishQueue.deliveries as Delivery[]
    if (deliveries.every(({ status }) => status === 'published' || status === 'canceled')) return
    if (Date.now() > end) throw new Error(JSON.stringify(deliveries.map(({ status, message }) => [status, message])))
    for (const delivery of deliveries) await next[delivery.status]?.(delivery)
  }
}
