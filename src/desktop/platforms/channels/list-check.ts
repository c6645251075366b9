import { clickOf } from '../engine/evidence.ts'
import type { OwnList } from '../engine/page-publisher.ts'
import { strangerIssue } from '../engine/person.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { call } from './page-calls.ts'
import { holdsPost, type NotedList, type PostList } from './post-list.ts'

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

export const ownList: OwnList = {
  note: async run => ({ before: await readList(run, () => true).catch(() => undefined) }),
  async holds(run) {
    const { delivery } = run
    const noted = clickOf(delivery) as NotedList | undefined
    if (!noted?.before) return false
    const isThere = (list: PostList) => holdsPost(list, delivery.draft, noted, Date.now())
    return (await readList(run, isThere)) !== undefined
  },
}
