import { randomUUID } from 'node:crypto'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { usesApi } from '../../../shared/publishing/prepared-page.ts'
import { isFinished } from '../../../shared/publishing/status.ts'
import { unsent } from './attempt-archive.ts'
import { ended, hasSentPublication, serviceValues, submissionOf } from './evidence.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import { lookFirst, nativeReviewReady } from './review.ts'

// While a delivery waits for its user, the user may publish it by hand, on the platform's own filled page. What that page
// tells of it keeps the delivery truthful: sent, it is never sent again; answered, it is published.

/**
 * How a window shows that somebody has posted there: a request leaves, for the first time or after the platform has refused
 * the last one; the platform refuses it; or the page says or does what comes after one.
 */
export type HandSign = 'request' | 'retry' | 'refusal' | 'aftermath'

/** What a delivery becomes whose window shows a post that isn't ours; nothing when it is, or says nothing of this one. */
export function postedByHand(delivery: Delivery, sign: HandSign, windowId: string): Partial<Delivery> | undefined {
  const { status, platform, uploadSession } = delivery
  if (sign === 'refusal') return refusedByHand(delivery, windowId)
  // Of one that nobody has confirmed, whatever leaves next is another attempt.
  const isAnother = status === 'unknown' && sign !== 'aftermath'
  if ((hasSentPublication(delivery) && !isAnother) || isFinished(delivery)) return
  // Whoever only looks around in the platform's pages comes to its list, too.
  if (sign === 'aftermath' && (status !== 'review' || uploadSession !== windowId)) return
  const { name } = platformMetadata[platform]
  const last = delivery.postedByHand ?? delivery.publishAttempt?.windowSession
  const wasRefused = isAnother && sign === 'retry' && last === windowId
  return {
    ...(wasRefused && refusedAttempt(delivery)),
    status: 'unknown',
    postedByHand: !isAnother || wasRefused ? windowId : undefined,
    message: `这条作品可能已经在${name}页面上发布，请查看${name}作品列表后确认结果；不会自动重发`,
  }
}

/** The services of a page remember what they have sent; a form only shows it, and stays as its user left it. */
const refusedAttempt = (delivery: Delivery) =>
  usesApi(delivery) && delivery.publishAttempt
    ? unsent(delivery, 'refused-by-platform')
    : ended(delivery, 'refused-by-platform')

/** Nothing is there, if this was the only attempt that was open. */
function refusedByHand(delivery: Delivery, windowId: string): Partial<Delivery> | undefined {
  if (delivery.status !== 'unknown' || delivery.postedByHand !== windowId) return
  const { name } = platformMetadata[delivery.platform]
  return {
    ...refusedAttempt(delivery),
    ...(!usesApi(delivery) && { ...lookFirst(delivery), ...nativeReviewReady(delivery) }),
    status: 'review',
    postedByHand: undefined,
    message: `${name}没有接受在它页面上发布的内容，作品尚未发布。请按页面上的提示处理后再发布`,
  }
}

const PREFIX = 'KESTO_MANUAL_PUBLISH_RECEIPT:'
const LONGEST = 1024 - PREFIX.length
const RETRY = 5000

interface Receipt {
  phase: 'sent' | 'published'
  id: string
  token: string
  uid: string
  platform: string
  startedAt: number
  completedAt: number
  objectId?: string
}

const watches = new Map<string, () => void>()

/** Somebody else works on the delivery from here on. */
export function endManualWatch(deliveryId: string): void {
  watches.get(deliveryId)?.()
  watches.delete(deliveryId)
}

/** Watches the page of a delivery that rests in review. False when there is nothing to watch. */
export async function watchManualPublication(run: PublishRun, page: PublishPage, uid: string): Promise<boolean> {
  const { id, platform, status, uploadSession } = run.delivery
  endManualWatch(id)
  if (platformMetadata[platform].looksAt !== 'filled-page' || status !== 'review' || !uid || page.id !== uploadSession)
    return false
  const watch = { platform, id, uid, token: randomUUID(), startedAt: Date.now() }
  const stop = page.onReceipt(PREFIX, async line => {
    const receipt = line.length <= LONGEST ? read(line) : undefined
    if (!receipt || !isOf(receipt, watch)) return
    const next = () => {
      const holds = watches.get(id) === stop && isHere(run, page, uid)
      return holds ? outcome(run.delivery, receipt) : undefined
    }
    const status = await record(run, next)
    if (status !== 'published') return
    endManualWatch(id)
    run.closePage().catch(() => {}) // the delivery says so itself
  })
  watches.set(id, stop)
  const answer = await page
    .call<{ armed: boolean }>('manualPublicationObserver', watch, { readOnly: true })
    .catch(() => undefined)
  if (!answer?.armed && watches.get(id) === stop) endManualWatch(id)
  return answer?.armed === true
}

/** However long the disk is full: what was sent by hand must not look as if it could be sent. */
async function record(run: PublishRun, next: () => Partial<Delivery> | undefined) {
  for (let values = next(); values; values = next())
    try {
      run.update(values)
      return values.status
    } catch {
      await run.wait(RETRY)
    }
}

function read(line: string): Receipt | undefined {
  try {
    return JSON.parse(line)
  } catch {} // the page may say anything
}

function isOf(receipt: Receipt, watch: Omit<Receipt, 'phase' | 'completedAt'>): boolean {
  const { id, token, uid, platform, startedAt, completedAt } = receipt
  const same = id === watch.id && token === watch.token && uid === watch.uid && platform === watch.platform
  return same && startedAt === watch.startedAt && completedAt >= startedAt && completedAt <= Date.now() + 1000
}

function isHere({ stopped, page: own, delivery, account }: PublishRun, page: PublishPage, uid: string): boolean {
  const known = account.platformUserId
  return !stopped && own?.id === page.id && delivery.uploadSession === page.id && (!known || known === uid)
}

const isUnnamed = (delivery: Delivery) => delivery.status === 'unknown' && !submissionOf(delivery)

/** What a receipt makes of the delivery, if it comes when it should. */
function outcome(
  delivery: Delivery,
  { phase, token, uid, completedAt, objectId }: Receipt,
): Partial<Delivery> | undefined {
  // That something was sent may be known already, but not yet what.
  if (phase === 'sent' && (delivery.status === 'review' || isUnnamed(delivery)))
    return {
      ...(delivery.status === 'review' && { status: 'unknown' }),
      manualPublicationSubmission: { token, startedAt: completedAt },
      ...serviceValues(delivery.platform, {
        submission: { attemptId: token, uid, startedAt: completedAt, manual: true },
      }),
      message: '平台正在处理手动发布，请勿重复提交，正在等待官方结果',
    }
  const awaited = delivery.status === 'unknown' && delivery.manualPublicationSubmission?.token === token
  if (phase !== 'published' || !awaited || typeof objectId !== 'string' || !objectId || objectId.length > 128) return
  const receipt = { objectId, uid, verification: 'fresh-official-response', confirmedAt: Date.now() }
  return {
    status: 'published',
    manualPublicationReceipt: receipt,
    ...serviceValues(delivery.platform, { receipt: { ...receipt, attemptId: token } }),
    message: `${platformMetadata[delivery.platform].name}已确认手动发布，展示以平台审核结果为准`,
  }
}
