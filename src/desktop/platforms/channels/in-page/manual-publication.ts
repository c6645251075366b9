/*
 * Describes 视频号 to the shared observer of posts that the user publishes by hand: who is signed in,
 * which request creates a post, which videos it carries and which answer means success.
 */
import { type ManualWatch, observePublication, type PublishingSite } from '../../engine/in-page/manual-publication.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { userStore } from './page-objects.ts'

const page = globalThis as PageObject
/**
 * Unlike a chain of ||, this keeps 0 and an empty string.
 */
const first = (...values: unknown[]) => values.find(value => value !== undefined && value !== null)

const site: PublishingSite = {
  host: platforms.channels.hosts.creator,
  filled: () => globalThis.__kestoChannelsApi,
  signedIn: () => userStore()?.finder.finderUsername,
  endpoint: () => `${location.origin}/micro/content/cgi-bin/mmfinderassistant-bin/post/post_create`,
  videos: post => post.objectDesc.media.map(({ url }: { url: string }) => new URL(url).searchParams.get('encfilekey')),
  // Both error codes must be clear: errCode 0 with a baseResp.errcode of 5 yields no id.
  posted: ({ errCode, data }) =>
    errCode === 0 && !data?.baseResp?.errcode
      ? first(data?.objectId, data?.object?.id, data?.object?.objectId)
      : undefined,
  frames: () => [page.frames.content],
}

export const manualPublicationObserver = (watch: ManualWatch) => observePublication(site, watch)
