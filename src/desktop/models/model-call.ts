export interface ModelCall {
  method?: 'GET' | 'POST'
  /** Bytes are sent as they are, anything else as JSON. */
  body?: unknown
  type?: string
  /** Milliseconds; heeded where the call doesn't go through the account server, which has its own limit. */
  timeout?: number
}

export const MODEL_TIMEOUT = 930_000

export function bodyBytes(body: unknown): Buffer | undefined {
  if (body === undefined || body === null) return undefined
  return body instanceof Uint8Array
    ? Buffer.from(body.buffer, body.byteOffset, body.byteLength)
    : Buffer.from(JSON.stringify(body))
}
