import { createHash } from 'node:crypto'

export interface KeyedCall {
  method: string
  path: string
  materialKey?: string
  body?: Uint8Array
  type?: string
}

/** Identifies one model call: sent twice, it has the same key, and the account server answers it from its record. */
export function requestKey({ method, path, materialKey = '', body, type = '' }: KeyedCall): string {
  const digest = createHash('sha256').update(method + path + materialKey)
  if (body) digest.update(/^multipart\//i.test(type) ? canonicalForm(body, type) : body)
  return digest.digest('hex')
}

const PIECE = 1 << 20 // forms reach 130 MiB: as one text they would need that several times over

/** A form's own random boundary says nothing of its content. */
function canonicalForm(body: Uint8Array, type: string): string {
  const bytes = Buffer.from(body.buffer, body.byteOffset, body.byteLength)
  const boundary = /boundary="?([^";]+)/i.exec(type)?.[1]
  const digest = createHash('sha256')
  for (let at = 0; at < bytes.length; ) {
    const next = boundary ? bytes.indexOf(boundary, at) : -1
    const end = next < 0 ? bytes.length : next
    for (; at < end; at += PIECE) digest.update(bytes.toString('latin1', at, Math.min(at + PIECE, end)), 'utf8')
    if (next < 0) break
    digest.update('BOUNDARY')
    at = next + boundary!.length
  }
  return `${4 * Math.ceil(bytes.length / 3)}:${digest.digest('hex')}`
}
