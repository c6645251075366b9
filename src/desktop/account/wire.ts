// How each endpoint of the account server is spoken to: what a body becomes, how long it may take, what comes back.

export const TRANSPORT = '/api/vocaret/transport'
export const BINARY_TRANSPORT = '/api/vocaret/transport-binary'
const LARGEST_UPLOAD = 130 * 1024 * 1024

/** A model call whose body travels as it is, its description in the headers. */
export interface BinaryCall {
  bytes: Uint8Array
  path: string
  method: 'POST'
  operation_key: string
  request_key: string
  content_type: string
}

export interface Message {
  headers: Record<string, string>
  content?: string | Uint8Array
}

export function message(endpoint: string, body: unknown): Message {
  if (endpoint === BINARY_TRANSPORT) return binaryMessage(body as BinaryCall)
  if (body === undefined) return { headers: {} }
  return { headers: { 'Content-Type': 'application/json' }, content: JSON.stringify(body) }
}

function binaryMessage({ bytes, path, method, operation_key, request_key, content_type }: BinaryCall): Message {
  const fits = bytes instanceof Uint8Array && bytes.length <= LARGEST_UPLOAD
  if (!fits || path !== '/musetalk/tasks' || method !== 'POST') throw new Error('口播上传数据无效')
  const headers = {
    'Content-Type': 'application/octet-stream',
    'X-Vocaret-Operation': operation_key,
    'X-Vocaret-Request': request_key,
    'X-Vocaret-Path': path,
    'X-Vocaret-Content-Type': content_type,
  }
  return { headers, content: bytes }
}

const PAID = new Set(['images', 'videos', 'talks', 'profile-suggestions'].map(name => `/api/vocaret/avatar/${name}`))

/** Does this call start paid work, so that the balance is about to change? */
export function isSubmission(endpoint: string, body: unknown): boolean {
  if (body === undefined) return false
  if (endpoint !== TRANSPORT && endpoint !== BINARY_TRANSPORT) return PAID.has(endpoint)
  return (body as { method?: string }).method === 'POST'
}

const isTransport = (endpoint: string) => endpoint === TRANSPORT || endpoint === BINARY_TRANSPORT

export const timeLimit = (endpoint: string): number =>
  isTransport(endpoint) || endpoint.startsWith('/api/vocaret/avatar/') ? 930_000 : 30_000

/** Does a success of this endpoint hold a model's bytes instead of the server's own JSON? */
export const answersBytes = (endpoint: string): boolean =>
  isTransport(endpoint) || /^\/api\/vocaret\/avatar\/tasks\/[0-9a-f]{32}\/result$/.test(endpoint)
