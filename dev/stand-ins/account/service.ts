import type { IncomingHttpHeaders } from 'node:http'
import type { Store, User } from './store.ts'

/** One endpoint of the account server. `:name` in its path takes one part of the address. */
export interface Route {
  method: 'GET' | 'POST'
  path: string
  /** Answers without a session. */
  open?: boolean
  /** What it returns is sent as JSON, bytes as they are, nothing as "no content". */
  answer(call: Call): unknown
}

export interface Call {
  store: Store
  user: User // of the session; of an open endpoint nobody
  token: string
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingHttpHeaders
  bytes: Buffer
  /** The body as JSON; an empty record without one. */
  body: Record<string, unknown>
}

/** A refusal, as the application reads it. */
export class Refusal extends Error {
  readonly status: number
  readonly fields: object

  constructor(status: number, code: string, message: string, fields: object = {}) {
    super(message)
    this.status = status
    this.fields = { message, code, ...fields }
  }
}

export const text = (value: unknown): string => (typeof value === 'string' ? value : '')
