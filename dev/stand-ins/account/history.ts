/*
 * Builds the pages of a user's history from the store, without changing it. Each ledger row is
 * joined to the call that its reference names, be it an operation or a service request, and
 * operations without a ledger row are added as entries of their own. The whole list is put
 * together and sorted anew for each request, and then one page is cut out of it.
 */
import type { BillingCapability } from '../../../src/shared/account/billing.ts'
import type { CallPricing, CallRecord, CallRequestRecord, HistoryEntry } from '../../../src/shared/account/history.ts'
import { talkStatus } from '../models/digital-person.ts'
import { type Operation, unitsOf } from './operations.ts'
import { PRICES } from './prices.ts'
import type { Call, Route } from './service.ts'
import type { LedgerRow, Store, User } from './store.ts'

// What every credit was spent on, newest first.

/** A paid request to one of the server's own services, which settles by itself. */
export interface ServiceCall {
  capability: BillingCapability
  createdAt: number
  pricing: CallPricing
}

/** A call's price in the units that its evidence speaks of. */
function pricingOf(capability: BillingCapability, input_units: number): CallPricing | undefined {
  const rule = PRICES.rules.find(price => price.capability === capability)
  if (!rule) return undefined
  const [credits, quantity] = [Number(rule.credits), Number(rule.quantity)]
  // The unit decides how billed_units comes about: with a quantity of 100, 250 characters make 3
  // portions, while for seconds it stays undefined.
  const unit = rule.unit === 'CHARACTER' ? 'CHAR' : rule.unit === 'SECOND' ? 'SECOND' : 'CALL'
  // Time is charged by the fraction, everything else by whole portions.
  const billed_units = unit === 'SECOND' ? undefined : Math.ceil(input_units / quantity)
  return { configured: true, credits, quantity, unit, input_units, billed_units }
}

const REFUND = '模型没有完成这项工作，积分已返还'

function operationRecord(store: Store, user: User, operation: Operation): CallRecord {
  const { admission, createdAt, settledAt, settlement, requests } = operation
  const { request_key, capability, context } = admission
  // Failure is known only at settlement. Until then the operation counts as running, even if some
  // of its requests have failed.
  const failed = !!settlement && !operation.produced
  return {
    id: request_key,
    request_key,
    capability,
    created_at: createdAt,
    context,
    requests,
    status: !settlement ? 'RUNNING' : failed ? 'FAILED' : 'SUCCEEDED',
    elapsed_ms: settledAt && settledAt - createdAt,
    refund_reason: failed ? REFUND : undefined,
    pricing: pricingOf(capability, unitsOf(store, user, operation)),
  }
}

const ENDS = { succeeded: 'SUCCEEDED', failed: 'FAILED', interrupted: 'FAILED' } as const

function serviceRecord(id: string, { capability, createdAt, pricing }: ServiceCall): CallRecord {
  const job = talkStatus(id)
  // A job that is unknown or still at work has no entry in ENDS and so counts as running.
  const state = ENDS[job?.status as keyof typeof ENDS] ?? 'RUNNING'
  const seconds = job?.result?.generation_seconds as number | undefined
  const request: CallRequestRecord = {
    purpose: '数字人服务',
    request_key: id,
    provider_id: id,
    state,
    channel: '本机演示',
  }
  return {
    id,
    request_key: id,
    capability,
    status: state,
    created_at: createdAt,
    pricing,
    refund_reason: state === 'FAILED' ? REFUND : undefined,
    requests: [{ ...request, provider_generation_ms: seconds && seconds * 1000 }],
  }
}

function entries(store: Store, user: User): HistoryEntry[] {
  const { ledger, operations, services } = store.state
  const own = (row: LedgerRow) => row.user === user.id
  const callOf = (id: string): CallRecord | undefined => {
    const key = `${user.id}/${id}`
    // Both maps use the same form of key, and an operation wins if an id is in both. A reference
    // found in neither, such as that of a balance adjustment, leaves the row without a call.
    if (operations[key]) return operationRecord(store, user, operations[key])
    return services[key] && serviceRecord(id, services[key])
  }
  const booked = ledger.filter(own).map(({ user: _, ...row }) => ({ ...row, call: callOf(row.reference) }))
  const known = new Set(booked.map(({ reference }) => reference))
  // Operations that no ledger row refers to, for instance those not debited yet or local ones that
  // failed. Leaving out the known ones keeps a paid operation from being listed twice. The slash
  // in the prefix matters: without it, user 1 would also match the keys of user 12.
  const free = Object.entries(operations)
    .filter(([key, { admission }]) => key.startsWith(`${user.id}/`) && !known.has(admission.request_key))
    .map(([, { admission, createdAt }]) => {
      const { request_key: id } = admission
      return { id, at: createdAt, kind: 'CALL', reference: id, call: callOf(id) }
    })
  return [...booked, ...free].sort((one, other) => other.at - one.at)
}

/** The cursor names the last entry of the page before, so that newer ones move nothing. */
function history({ store, user, query }: Call) {
  const all = entries(store, user)
  const last = Buffer.from(query.get('cursor') ?? '', 'base64url').toString()
  // If the last entry is at position 9, the page starts at 10. An entry that is not found gives
  // -1, which becomes 0, so the list starts again from the top.
  const from = last ? all.findIndex(({ id }) => id === last) + 1 : 0
  const to = from + Number(query.get('limit') ?? 10)
  const items = all.slice(from, to)
  const has_more = to < all.length
  return { items, has_more, next_cursor: has_more ? Buffer.from(items.at(-1)!.id).toString('base64url') : '' }
}

export const historyRoutes: Route[] = [{ method: 'GET', path: '/api/vocaret/history', answer: history }]
