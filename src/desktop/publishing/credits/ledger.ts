import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { Delivery, DeliveryBilling } from '../../../shared/publishing/delivery.ts'
import { type Parts, readJournalled } from '../../base/record-journal.ts'

// What is known of the credits of each delivery, as it stands in the ledger's file and as the account server tells it.

/** What a publication to one account costs, as the user confirmed it. */
export interface Quote {
  unit_price: number
  price_version: number
}

/** What credits are held for. */
export interface HoldJob {
  delivery_id: string
  work_id: string
  account_id: string
  platform: string
  review_before_publish: boolean
  content_hash: string
}

export type Mode = DeliveryBilling['mode']
export type HoldStatus = 'held' | 'settled' | 'released' | 'exempt'

/** The account server's record of one delivery. */
export interface Hold extends Omit<HoldJob, 'review_before_publish'>, Quote {
  mode: Mode
  device_id: string
  status: HoldStatus
  charge: number
  attempt: number
}

/** What the account server still has to be told. */
export type Intent =
  | { action: 'settle'; reason: 'published' | 'prepared_for_review'; evidence: string }
  | { action: 'release'; reason: 'confirmed_not_published' | 'not_submitted' }

/** Whose credits they are, and where. */
export interface Scope {
  owner: string
  server: string
  device: string
  mode: Mode
}

export interface LedgerItem extends Scope {
  quote: Quote
  payload: HoldJob
  status: HoldStatus | 'unknown' // unknown: no answer yet
  desired: Intent | null
  charge?: number
  attempt?: number
  updatedAt?: number
  /** The user's word "not published" after which the delivery went on with a new hold. */
  resumedAfterVerificationAt?: number
}

export interface LedgerBatch extends Scope {
  id: string
  quote: Quote
  ids: string[]
  phase: 'prepared' | 'reserved' | 'committed' | 'unknown' | 'refused' | 'abandoned'
  createdAt: number
}

export interface Ledger {
  version: 1
  batches: LedgerBatch[]
  items: Record<string, LedgerItem>
}

export const ledgerFile = (folder: string): string => join(folder, 'publish-billing.json')

export const ledgerParts = {
  batches: { id: ({ id }: LedgerBatch) => id },
  items: { id: ({ payload }: LedgerItem) => payload.delivery_id },
} satisfies Parts

export const DAMAGED = '发布计费记录损坏，请保留数据并联系支持'

/** Without a file there is an empty ledger. */
export function readLedger(stored: unknown = { version: 1, batches: [], items: {} }): Ledger {
  const { version, batches, items } = Object(stored) as Partial<Ledger>
  if (version !== 1 || !Array.isArray(batches) || !items || Array.isArray(items)) throw new Error(DAMAGED)
  return stored as Ledger
}

/** The device that last held credits, by the ledger in publishing's folder. */
export function deviceInLedger(folder: string): string | undefined {
  try {
    return readLedger(readJournalled(ledgerFile(join(folder, 'publishing')), ledgerParts).document).batches.at(-1)
      ?.device
  } catch {
    return undefined // whoever publishes is told
  }
}

const isWhole = (value: unknown, least: number, most = Number.MAX_SAFE_INTEGER) =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most

export const isQuote = (quote: Partial<Quote> | undefined): quote is Quote =>
  isWhole(quote?.unit_price, 0, 1_000_000) && isWhole(quote?.price_version, 1)

/** What has been paid for: another text, file or way of publishing is another publication. */
export function contentHash(delivery: Delivery, reviewBeforePublish = delivery.reviewBeforePublish === true): string {
  const { workId, accountId, platform, draft, source } = delivery
  const content = { workId, accountId, platform, draft, source, reviewBeforePublish }
  return createHash('sha256').update(JSON.stringify(content)).digest('hex')
}

export const jobOf = (delivery: Delivery): HoldJob => ({
  delivery_id: delivery.id,
  work_id: delivery.workId,
  account_id: delivery.accountId,
  platform: delivery.platform,
  review_before_publish: delivery.reviewBeforePublish === true,
  content_hash: contentHash(delivery),
})

export const isFinal = ({ status }: LedgerItem): boolean => status === 'settled' || status === 'exempt'

/** The server's answer, if it is about exactly this delivery at the price that was confirmed. */
export function checkedHold(answer: unknown, item: LedgerItem): Hold {
  const hold = (answer ?? {}) as Hold
  const { payload, mode, device, quote } = item
  const isLocal = mode === 'local'
  const fits =
    (['delivery_id', 'work_id', 'account_id', 'platform', 'content_hash'] as const).every(
      key => hold[key] === payload[key],
    ) &&
    hold.mode === mode &&
    hold.device_id === device &&
    isQuote(hold) &&
    hold.unit_price === quote.unit_price &&
    hold.price_version === quote.price_version &&
    hold.charge === (isLocal ? 0 : hold.unit_price) &&
    (isLocal ? ['exempt'] : ['held', 'settled', 'released']).includes(hold.status) &&
    isWhole(hold.attempt, 1)
  if (!fits) throw new Error('发布计费结果不完整，请恢复核对后重试')
  return hold
}
