import { once } from 'node:events'
import type { Session } from './connection.ts'

export interface RequestOptions {
  accept?: string
  /** The most bytes that are taken; a larger answer is a failure. */
  limit?: number
  signal?: AbortSignal
}

export interface SessionResponse {
  status: number
  /** Where a redirect leads; it is not followed. */
  location?: string
  type: string
  body: Buffer
}

/**
 * Asks for an address with the logins of the page's browser. The page shows a text of the same site, so that no
 * script of the site runs in it. The events that pause a request hold its cookies: they must never be logged.
 */
export async function sessionRequest(page: Session, url: string, options: RequestOptions): Promise<SessionResponse> {
  const { accept = '*/*', limit = 2 ** 21 } = options
  let status = 0
  let location: string | undefined
  page.on('Fetch.requestPaused', ({ requestId, responseStatusCode, responseHeaders }) => {
    status = responseStatusCode ?? 0
    location = responseHeaders?.find(({ name }) => name.toLowerCase() === 'location')?.value
    page.send('Fetch.continueRequest', { requestId })
  })
  await Promise.all([page.send('Page.enable'), page.send('Fetch.enable', { patterns: [{ requestStage: 'Response' }] })])
  const gone = new AbortController()
  page.once('gone', () => gone.abort())
  const loaded = once(page, 'Page.loadEventFired', { signal: gone.signal })
  loaded.catch(() => {}) // the navigation fails too
  await page.send('Page.navigate', { url: new URL('/robots.txt', url).href })
  await loaded
  const { type, body } = await page.run(ask, url, accept, limit)
  return { status, type, body: Buffer.from(body, 'base64'), ...(location && { location }) }
}

async function ask(url: string, accept: string, limit: number) {
  const response = await fetch(url, {
    headers: { accept },
    redirect: 'manual',
    cache: 'no-store',
    referrerPolicy: 'no-referrer',
  })
  if (Number(response.headers.get('content-length')) > limit) throw new Error('the answer is too large')
  const parts: BlobPart[] = []
  let size = 0
  const reader = response.body?.getReader()
  for (let part = await reader?.read(); part && !part.done; part = await reader!.read()) {
    parts.push(part.value)
    size += part.value.length
    if (size <= limit) continue
    await reader!.cancel()
    throw new Error('the answer is too large')
  }
  const text = new FileReader()
  text.readAsDataURL(new Blob(parts))
  await new Promise(resolve => {
    text.onload = resolve
  })
  return { type: response.headers.get('content-type') ?? '', body: String(text.result).split(',')[1] ?? '' }
}
