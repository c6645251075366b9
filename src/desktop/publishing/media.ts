import type { PublishingMedia } from '../../shared/publishing/publishing-media.ts'
import { fileResponse, refused } from './file-response.ts'

/** Finds what is shown under an id of the signed-in person; fails for anything else. */
export interface MediaSources {
  /** Pictures of deliveries under way are in memory. */
  picture(deliveryId: string): Buffer | undefined
  cover(id: string): string
  avatar(accountId: string): string | undefined
  work(id: string): string
  /** A form of the work that the page can play. */
  preview(workId: string, signal: AbortSignal): Promise<string>
  /** One picture of it, which a list can show without touching the video. */
  thumbnail(workId: string, signal: AbortSignal): Promise<string>
}

type FindFile = (id: string, request: Request) => Promise<string | undefined> | string | undefined

/** Answers the page's requests for covers, works, account pictures and live pictures, of nobody but who is signed in. */
export function mediaResponses(sources: MediaSources, session: () => (() => boolean) | undefined) {
  const files: Record<Exclude<PublishingMedia, 'publish-preview'>, FindFile> = {
    cover: sources.cover,
    'platform-avatar': sources.avatar,
    output: sources.work,
    async 'output-preview'(id, { signal }) {
      const file = await sources.preview(id, signal)
      sources.work(id) // it may have been thrown away meanwhile
      return file
    },
    'output-thumbnail': (id, { signal }) => sources.thumbnail(id, signal),
  }

  return async (request: Request): Promise<Response> => {
    const authorized = session()
    if (!authorized) return refused(403)
    if (request.method !== 'GET' && request.method !== 'HEAD') return refused(405)
    const [kind = '', id = ''] = new URL(request.url).pathname.split('/').slice(-2)
    if (!/^[0-9a-f-]{32,36}$/.test(id)) return refused(404)
    try {
      if (kind === 'publish-preview') return pictureResponse(sources.picture(id), request)
      const file = Object.hasOwn(files, kind) && (await files[kind as keyof typeof files](id, request))
      return file ? await fileResponse(file, request, { authorized }) : refused(404)
    } catch {
      return refused(404)
    }
  }
}

function pictureResponse(picture: Buffer | undefined, { method }: Request): Response {
  if (!picture) return refused(404)
  const headers = {
    'Content-Type': 'image/jpeg',
    'Cache-Control': 'no-store',
    'Content-Length': String(picture.length),
  }
  return new Response(method === 'HEAD' ? null : new Uint8Array(picture), { headers })
}
