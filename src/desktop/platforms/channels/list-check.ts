import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { channelsText, channelsTitle } from '../../../shared/publishing/post-text.ts'
import { type ClickRecord, clickOf, hasSentPublication, submissionOf } from '../engine/evidence.ts'
import type { OwnList } from '../engine/page-publisher.ts'
import { strangerIssue } from '../engine/person.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { call } from './page-calls.ts'
import type { ChannelsPageState } from './page-state.ts'
import { holdsPost, type NotedPost, type PostList, type SentWords } from './post-list.ts'

const LOOK = { every: 500, limit: 20_000 }

/** Reads the list in an unseen window of the same account, until `wanted` likes what it finds twice in a row. */
function readList(run: PublishRun, wanted: (list: PostList) => boolean): Promise<PostList | undefined> {
  const at = (path: string) => new URL(path, run.site.origin).href
  return run.aside(at('/platform/home'), async page => {
    if (!(await isTheirs(run, page))) return
    await page.navigate(at('/platform/post/list'))
    let last = ''
    return waitFor(run, LOOK, async () => {
      const list = await call(page, 'readPosts', undefined, { readOnly: true })
      const now = JSON.stringify(list)
      const settled = now === last
      last = now
      return settled && list && wanted(list) && list
    })
  })
}

/** The list itself doesn't say whose it is. */
const isTheirs = (run: PublishRun, page: PublishPage) =>
  waitFor(run, LOOK, async () => {
    const seen = await call(page, 'accountProbe', undefined, { readOnly: true })
    return seen.loggedIn && { same: !strangerIssue(run.person, seen) }
  }).then(found => found?.same === true)

/** What a delivery has sent. A click that an earlier version recorded may lack words: the draft's serve there. */
function wordsOf(delivery: Delivery): SentWords & ClickRecord {
  const { draft } = delivery
  const { startedAt = 0 } = submissionOf(delivery) ?? {}
  return { title: channelsTitle(draft), caption: channelsText(draft), ...clickOf(delivery), startedAt }
}

/** Those of another delivery, by services or by a click; nothing when it hasn't sent any, or was refused. */
const sentWords = (delivery: Delivery): SentWords[] =>
  hasSentPublication(delivery) && !clickOf(delivery)?.refused ? [wordsOf(delivery)] : []

export const ownList: OwnList<ChannelsPageState> = {
  note: async run => ({ before: await readList(run, () => true).catch(() => undefined) }),
  words: ({ title, description }) => ({ title, caption: description }),
  async holds(run) {
    const noted: NotedPost & ClickRecord = wordsOf(run.delivery)
    if (!noted.before || noted.refused) return false
    const sent = run.others.flatMap(sentWords)
    const isThere = (list: PostList) => holdsPost(list, noted, sent, Date.now())
    return (await readList(run, isThere)) !== undefined
  },
}
