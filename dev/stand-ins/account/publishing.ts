/*
 * Moves a user's credits through the life of a publication. reserve creates the holds and takes
 * the credits at once; settle only marks a hold as charged and books nothing, while release books
 * the charge back. All of them work on the same records in the store's state, keyed by user and
 * delivery, so a user reaches no hold of another.
 */
import { type Call, Refusal, type Route, text } from './service.ts'
import type { User } from './store.ts'

// Credits of publications: held when they are begun, charged once they are out or ready to be looked at, given back
// when they never were.

export interface PublishHold {
  delivery_id: string
  work_id: string
  account_id: string
  platform: string
  content_hash: string
  mode: string
  device_id: string
  status: 'held' | 'settled' | 'released' | 'exempt'
  unit_price: number
  price_version: number
  charge: number
  /**
   * 1 for the first hold, and one more whenever a released delivery is reserved again.
   */
  attempt: number
  /** For what it was charged. */
  reason?: string
}

export interface PublishPrice {
  unit_price: number
  price_version: number
}

const keyOf = (user: User, delivery: unknown) => `${user.id}/${text(delivery)}`

/** Holds credits for all of them or for none; what is held already stays as it is. */
function reserve({ store, user, body }: Call) {
  const { publishHolds: holds, publishPrice: price } = store.state
  const { mode, device_id, quote, jobs } = body as {
    mode: string
    device_id: string
    quote: PublishPrice
    jobs: PublishHold[]
  }
  // Reads the holds anew at every call, so the answer at the end of reserve contains the records
  // written in between.
  const known = (job: PublishHold) => holds[keyOf(user, job.delivery_id)]
  // Applies to released holds too: a delivery keeps its content for good.
  if (jobs.some(job => known(job) && known(job)!.content_hash !== job.content_hash))
    throw new Refusal(409, 'HOLD_CONFLICT', '发布内容与已预占的记录不一致')
  const wanted = jobs.filter(job => !known(job) || known(job)!.status === 'released')
  const { unit_price, price_version } = quote
  // The price matters only when something new is to be held, so repeating a finished batch
  // succeeds even after a price change.
  if (wanted.length && (unit_price !== price.unit_price || price_version !== price.price_version))
    throw new Refusal(409, 'PRICE_CHANGED', '发布价格已更新，请确认后重试', price)
  // Three new jobs at 2 credits require 6; jobs already held add nothing.
  const required = mode === 'local' ? 0 : wanted.length * unit_price
  // Must come before the loop, which books job by job and has no way back.
  if (user.balance < required)
    throw new Refusal(402, 'INSUFFICIENT_BALANCE', '积分不足，请充值后继续', { balance: user.balance, required })
  for (const job of wanted) {
    const { delivery_id, work_id, account_id, platform, content_hash } = job
    const isLocal = mode === 'local'
    holds[keyOf(user, delivery_id)] = {
      delivery_id,
      work_id,
      account_id,
      platform,
      content_hash,
      mode,
      device_id,
      unit_price,
      price_version,
      status: isLocal ? 'exempt' : 'held',
      charge: isLocal ? 0 : unit_price,
      attempt: (known(job)?.attempt ?? 0) + 1,
    }
    if (!isLocal) store.book(user, -unit_price, 'PUBLISH_HOLD', delivery_id)
  }
  // book has saved the paid holds, but exempt ones never pass through it.
  store.save()
  return { items: jobs.map(job => known(job)) }
}

function holdOf({ store, user, body, params }: Call): PublishHold {
  const hold = store.state.publishHolds[keyOf(user, params.id ?? body.delivery_id)]
  if (!hold) throw new Refusal(404, 'NOT_FOUND', '没有这条发布的积分记录')
  return hold
}

function settle(call: Call) {
  const hold = holdOf(call)
  if (hold.status === 'released') throw new Refusal(409, 'HOLD_RELEASED', '这条发布的积分已退回')
  // A second settle keeps the first reason, and an exempt hold stays exempt.
  if (hold.status === 'held') Object.assign(hold, { status: 'settled', reason: text(call.body.reason) })
  call.store.save()
  return hold
}

function release(call: Call) {
  const hold = holdOf(call)
  // A preparation that came to nothing may be given back, a post never.
  if (hold.status === 'held' || (hold.status === 'settled' && hold.reason === 'prepared_for_review')) {
    // Set before booking, because book saves the whole state: status and refund reach the file
    // together, and a repeated release finds nothing to give back.
    hold.status = 'released'
    call.store.book(call.user, hold.charge, 'PUBLISH_RELEASE', hold.delivery_id)
  }
  return hold
}

const SERVICE = '/api/client/vocaret/publishing'

export const publishingRoutes: Route[] = [
  { method: 'POST', path: `${SERVICE}/reserve-batch`, answer: reserve },
  { method: 'POST', path: `${SERVICE}/settle`, answer: settle },
  { method: 'POST', path: `${SERVICE}/release`, answer: release },
  { method: 'GET', path: `${SERVICE}/:id`, answer: holdOf },
]
