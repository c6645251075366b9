/*
 * Watches for a note that the user publishes by hand, by describing this site to
 * observePublication: who is signed in, which address takes the note, which video it carries and
 * what the answer means. The address isn't written down here but read from the page's own modules
 * by noteEndpoint.
 */
import { type ManualWatch, observePublication, type PublishingSite } from '../../engine/in-page/manual-publication.ts'
import { loaderOf, type PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'

const page = globalThis as PageObject
/**
 * Unlike ||, this keeps 0 and '' as values.
 */
const first = (...values: unknown[]) => values.find(value => value !== undefined && value !== null)

const site: PublishingSite = {
  host: platforms.xiaohongshu.hosts.creator,
  filled: () => globalThis.__kestoCreatorApi,
  signedIn: () => page.publish?.getUserState().userInfo.value?.id,
  endpoint: noteEndpoint,
  videos: post => (post.common ? [(post.video_info ?? post.videoInfo)?.fileid] : []),
  posted(answer) {
    const { code, success, data } = answer
    // A code of 'N/A' says nothing, and then success has to be true itself. With a code, "0"
    // passes as 0 unless success is false.
    const told = code !== undefined && code !== null && code !== 'N/A'
    const taken = told ? Number(code) === 0 && success !== false : success === true
    const ids = [data, answer].flatMap(place => [place?.note_id, place?.noteId, place?.id])
    return taken ? first(...ids) : undefined
  },
  frames: () => [],
}

/** The address under which the site's own modules send a note, when all of them agree. */
export function noteEndpoint(): string | undefined {
  const load = loaderOf(page.webpackChunkugc)
  const modules = Object.keys(load.m).filter(id => String(load.m[id]).includes('POST_NOTE'))
  const records = modules.flatMap(id => Object.values(load(id)))
  // Several modules may hold the same path, which the set counts once; two different ones give no
  // answer.
  const found = new Set(records.flatMap((record: PageObject) => record?.POST_NOTE ?? []))
  const [path] = found
  if (found.size !== 1 || typeof path !== 'string' || !path) return
  // A relative path is resolved against the current page, then held to https and the platform's
  // known hosts.
  const { protocol, host, username, password, hash, pathname, href } = new URL(path, location.origin)
  const known: string[] = Object.values(platforms.xiaohongshu.hosts)
  const plain = protocol === 'https:' && known.includes(host) && !username && !password && !hash
  return plain && pathname !== '/' ? href : undefined
}

export const manualPublicationObserver = (watch: ManualWatch) => observePublication(site, watch)
