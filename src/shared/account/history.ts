import type { CallContext } from '../tasks/task.ts'
import type { BillingCapability } from './billing.ts'

// What the account server tells of the user's credits: every change, and the work behind it.

export interface HistoryPage {
  /** Newest first. */
  items: HistoryEntry[]
  has_more?: boolean
  /** Reads the next page. */
  next_cursor?: string
}

export interface HistoryEntry {
  id: string
  /** Seconds or milliseconds since 1970, or a date in words. */
  at?: number | string
  /** Missing for work that cost nothing. */
  delta?: number
  balance?: number
  kind: string
  /** The key of the order, the delivery or the call. */
  reference?: string
  call?: CallRecord
}

/** One piece of paid work. */
export interface CallRecord {
  id: string
  request_key?: string
  capability?: BillingCapability
  status?: string
  created_at?: number
  context?: CallContext & { asset_name?: string }
  elapsed_ms?: number
  refund_reason?: string
  pricing?: CallPricing
  requests?: CallRequestRecord[]
}

/** The price that was in force, and how much was used. */
export interface CallPricing {
  configured?: boolean
  credits?: number
  quantity?: number
  unit?: string
  input_units?: number
  billed_units?: number
}

/** One request to a model within it. */
export interface CallRequestRecord {
  purpose?: string
  request_key?: string
  provider_id?: string
  model?: string
  channel?: string
  state?: string
  elapsed_ms?: number
  provider_generation_ms?: number
  input_tokens?: number
  output_tokens?: number
  total_tokens?: number
  output_seconds?: number
  image_count?: number
  output_image_count?: number
}
