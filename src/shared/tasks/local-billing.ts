import type { BillingCapability } from '../account/billing.ts'
import type { CallContext } from './task.ts'

// The charge of work that this machine does, as it is kept on the task and told to the account server.

export interface LocalBilling {
  /** Each phase is on disk before the server is told of it. */
  phase: 'admitting' | 'running' | 'terminal' | 'completing' | 'settled'
  request: LocalOperationAdmission // never changed once it is stored
  startedAt?: number
  requests?: InferenceRecord[]
  response?: LocalOperationRecord
  lastError?: string
  completion?: LocalOperationCompletion
}

export interface LocalOperationAdmission {
  device_id: string
  request_key: string // the task's id
  capability: BillingCapability
  price_version: number
  source_key?: string
  duration?: number
  asset_units?: Record<string, number>
  speech_text?: string
  pronunciation_version?: number
  input_hash: string
  context?: CallContext
}

/** What the account server says of an operation. */
export interface LocalOperationRecord {
  request_key: string
  operation_id: string
  device_id: string
  capability: string
  terminal: boolean
  execution_allowed: boolean
  charge?: number
  [field: string]: unknown
}

/** One call of a model on this machine. */
export interface InferenceRecord {
  request_key: string
  model: string
  input_tokens?: number
  output_tokens?: number
  total_tokens?: number
  elapsed_ms: number
  state: 'SUCCEEDED' | 'FAILED' | 'UNKNOWN'
}

export interface LocalOperationCompletion {
  device_id: string
  request_key: string
  status: 'SUCCEEDED' | 'FAILED'
  elapsed_ms: number
  actual_seconds?: number
  usage: { input_tokens: number; output_tokens: number; total_tokens: number }
  model?: string
  motion_fallback?: boolean
  result_hash: string
  requests: InferenceRecord[]
  error?: string
}

interface LocalEnd {
  localBilling?: LocalBilling
  status?: string
  leftToCloud?: boolean
}

/** Did the operation end without a result? Then it can't be gone on with: the next try is a task of its own. */
export const cameToNothing = ({ localBilling, status, leftToCloud }: LocalEnd): boolean =>
  (leftToCloud || localBilling?.phase === 'terminal' || localBilling?.completion?.status === 'FAILED') &&
  status !== 'succeeded' &&
  status !== 'planned'
