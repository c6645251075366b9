/*
 * Turns a path and a request into a response: whole file, byte range, headers alone or a refusal.
 * The file's size settles the range, and the range settles the length, the status and what chunks
 * reads from disk. The body is pulled lazily, so `authorized` is asked before the file is looked
 * up, again before answering, and then for each chunk.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { Readable } from 'node:stream'
import { type ByteRange, rangeFor } from '../base/byte-range.ts'

// One local file as the answer to a request for publishing's media, for as long as its owner stays signed in.

const TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
}

export const refused = (status: number) => new Response('Not available', { status })

/** Fails when the file is missing. `authorized` is asked until the last byte is sent. */
export async function fileResponse(
  file: string,
  request: Request,
  { authorized = () => true }: { authorized?: () => boolean } = {},
): Promise<Response> {
  if (!authorized()) return refused(403)
  const info = await stat(file)
  if (!info.isFile()) return refused(404)
  const headers = new Headers({
    'Content-Type': TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  })
  // Null means that no range applies; other methods are answered as if for the whole file.
  const asked = request.method === 'GET' ? request.headers.get('range') : null
  // Both ends are inclusive: 300000 bytes give 0 to 299999. An empty file gives an end of -1.
  const range = asked === null ? { start: 0, end: info.size - 1 } : rangeFor(asked, info.size)
  if (!range) {
    headers.set('Content-Range', `bytes */${info.size}`)
    headers.set('Content-Length', '0')
    return new Response(null, { status: 416, headers })
  }
  // The +1 counts the last byte too: 299990 to 299999 is 10, and 0 to -1 is 0.
  headers.set('Content-Length', String(range.end - range.start + 1))
  if (asked !== null) headers.set('Content-Range', `bytes ${range.start}-${range.end}/${info.size}`)
  // The session may have ended while `stat` was awaited.
  if (!authorized()) return refused(403)
  // An empty file stops here, so its end of -1 never reaches the read stream.
  if (request.method === 'HEAD' || !info.size) return new Response(null, { headers })
  const body = Readable.toWeb(Readable.from(chunks(file, range, authorized))) as ReadableStream
  return new Response(body, { status: asked === null ? 200 : 206, headers })
}

/**
 * The status has already gone out when this runs, so a lost session can only break the body off
 * with an error.
 */
async function* chunks(file: string, range: ByteRange, authorized: () => boolean): AsyncGenerator<Buffer> {
  const check = () => {
    if (!authorized()) throw new Error('Account changed')
  }
  // A generator's body starts at the first pull, which may come well after the response was made.
  check()
  for await (const chunk of createReadStream(file, range)) {
    check()
    yield chunk
  }
}
