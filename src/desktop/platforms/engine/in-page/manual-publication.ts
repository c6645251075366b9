import type { PageObject } from './page-modules.ts'
import { isAt } from './platforms.ts'

// A user who looks at a filled page may press its button themselves. This notices the page's own request for exactly
// our video, and what the platform answers. Requests and answers pass as they are.

export interface ManualWatch {
  platform: string
  id: string
  uid: string
  token: string
  startedAt: number
}

/** What the services that filled the page remember of it. */
export interface FilledPage {
  jobId: string
  uid: string
  /** The uploaded video, by the name that a post gives it. */
  videoKey?: string
}

declare global {
  var __kestoManualPublication: { dispose(): void } | undefined
}

export interface PublishingSite {
  host: string
  filled(): FilledPage | undefined
  signedIn(): unknown
  /** Where a post is sent; nothing when that can't be told for certain. */
  endpoint(): string | undefined
  /** The videos that a post names. */
  videos(post: PageObject): unknown[]
  /** The id of the new post, if the platform took it. */
  posted(answer: PageObject): unknown
  /** Pages that send requests, besides this one. */
  frames(): (Window | undefined)[]
}

/** Answers whether the page is the one that we filled, and is watched from now on. */
export function observePublication(site: PublishingSite, watch: ManualWatch): { armed: boolean } {
  globalThis.__kestoManualPublication?.dispose()
  const filled = site.filled()
  const ours = filled?.jobId === watch.id && filled.uid === watch.uid && filled.videoKey
  const endpoint = isAt(site.host) && ours ? site.endpoint() : undefined
  if (!endpoint) return { armed: false }

  let sent = false
  let disposed = false
  const isCurrent = () => !disposed && site.filled() === filled && String(site.signedIn()) === watch.uid
  const tell = (phase: 'sent' | 'published', more = {}) =>
    console.info(
      `KESTO_MANUAL_PUBLISH_RECEIPT:${JSON.stringify({ phase, ...watch, ...more, completedAt: Date.now() })}`,
    )

  const follow: Follow = {
    begins(method, url, body) {
      if (!isCurrent() || method.toUpperCase() !== 'POST' || new URL(url, location.href).href !== endpoint) return false
      if (typeof body !== 'string' || body.length >= 2 ** 22) return false
      const videos = site.videos(JSON.parse(body))
      if (videos.length !== 1 || videos[0] !== filled!.videoKey) return false
      if (!sent) tell('sent')
      sent = true
      return true
    },
    ends(answer) {
      const id = isCurrent() ? site.posted(answer) : undefined
      const objectId = typeof id === 'string' || Number.isFinite(id) ? String(id) : ''
      if (!objectId || objectId.length > 128) return
      tell('published', { objectId })
      dispose()
    },
  }
  const scopes = [globalThis, ...site.frames().filter(frame => frame)] as (typeof globalThis)[]
  const restore = scopes.map(scope => observe(scope, follow))
  const dispose = () => {
    disposed = true
    for (const undo of restore) undo()
  }
  globalThis.__kestoManualPublication = { dispose }
  return { armed: true }
}

interface Follow {
  /** True for the request that posts our video. */
  begins(method: string, url: string, body: unknown): boolean
  ends(answer: unknown): void
}

/** Nothing that goes wrong while looking may touch what the page does. */
function quietly<T>(look: () => T): T | undefined {
  try {
    return look()
  } catch {}
}

/** Looks at every request that a page sends; answers how to stop. */
function observe(scope: typeof globalThis, { begins, ends }: Follow): () => void {
  const requests = scope.XMLHttpRequest.prototype
  const { fetch } = scope
  const { open, send } = requests
  const opened = new WeakMap<XMLHttpRequest, [method: string, url: string]>()

  function seenFetch(this: unknown, ...call: Parameters<typeof fetch>) {
    const [target, options] = call
    const request = target as Request
    const method = options?.method ?? request.method ?? 'GET'
    const ours = quietly(() => begins(method, request.url ?? String(target), options?.body))
    const answer = Reflect.apply(fetch, this ?? scope, call)
    const read = async (response: Response) => response.ok && ends(await response.clone().json())
    if (ours) answer.then(read).catch(() => {})
    return answer
  }
  function seenOpen(this: XMLHttpRequest, ...call: unknown[]) {
    opened.set(this, [String(call[0]), String(call[1])])
    return Reflect.apply(open, this, call)
  }
  function seenSend(this: XMLHttpRequest, body?: unknown) {
    const [method, url] = opened.get(this) ?? ['', '']
    const read = () =>
      this.status >= 200 &&
      this.status < 300 &&
      ends(this.responseType === 'json' ? this.response : JSON.parse(this.responseText))
    if (quietly(() => begins(method, url, body))) this.addEventListener('load', () => quietly(read))
    return Reflect.apply(send, this, [body])
  }

  Object.assign(scope, { fetch: seenFetch })
  Object.assign(requests, { open: seenOpen, send: seenSend })
  return () => {
    if (scope.fetch === (seenFetch as unknown)) scope.fetch = fetch
    if (requests.open === (seenOpen as unknown)) requests.open = open
    if (requests.send === (seenSend as unknown)) requests.send = send
  }
}
