import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

/** SHA-256 of a text or of bytes, in lower-case hex. */
export const hash = (value: string | Uint8Array): string => createHash('sha256').update(value).digest('hex')

/** SHA-256 of a file's content, read as a stream. */
export async function hashFile(file: string, signal?: AbortSignal): Promise<string> {
  const digest = createHash('sha256')
  await pipeline(createReadStream(file), digest, { signal })
  return digest.digest('hex')
}

/**
 * The JSON text of a value with the keys of every object sorted: equal records give equal texts.
 * Plan digests keep the stored order instead: see `digest`.
 */
export const stable = (value: unknown): string => JSON.stringify(sorted(value))

function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted)
  if (!value || typeof value !== 'object') return value
  if ('toJSON' in value && typeof value.toJSON === 'function') return value.toJSON()
  const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(entries.map(([key, member]) => [key, sorted(member)]))
}

/** SHA-256 over a value's JSON text with its keys in their stored order: the revision of a plan. */
export const digest = (value: unknown): string => hash(JSON.stringify(value))
