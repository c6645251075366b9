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
  product: string // that the session belongs to
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingHttpHeaders
  bytes: Buffer
  /** The fields of the body, sent as JSON or by a form; an empty record without one. */
  body: Record<string, unknown>
}

/** An answer for a person's browser. */
export class Page {
  readonly html: string

  constructor(title: string, body: string) {
    this.html = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title>
<style>body{margin:0;display:grid;place-content:center;justify-items:center;gap:8px;min-height:100vh;background:#fff;color:#111;font:14px sans-serif}
form{display:contents}button,input{font:inherit;padding:6px 20px}</style>${body}`
  }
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
