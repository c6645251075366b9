import { flatText } from '../engine/flat-text.ts'

// The account's own list of posts. A post counts as ours only when one row, and no other, says what we have sent, came at
// the right time, and wasn't there before the click; and when nothing else was sent then that says the same.

export interface ListedPost {
  /** What the row shows of the post: its caption in the usual list, its title in others. */
  text: string
  /** As the page writes it; empty while there is none. */
  time: string
  status: string
  id: string
}

export interface PostList {
  shows: 'caption' | 'title'
  posts: ListedPost[]
}

/** What has been sent, by which the list knows it. */
export interface SentWords {
  startedAt: number
  title: string
  caption: string
}

/** Noted before the click. */
export interface NotedPost extends SentWords {
  /** Missing when the list couldn't be read: then it never proves anything. */
  before?: PostList
}

const POSTED = ['已发表', '已发布', '审核通过', '审核中']
const MINUTE = 60_000

/** `sent` is what else went to the account. */
export function holdsPost(list: PostList, noted: NotedPost, sent: SentWords[], now: number): boolean {
  const { startedAt, before } = noted
  const wanted = flatText(noted[list.shows])
  const isSame = (one: SentWords) => flatText(one[list.shows]) === wanted
  if (sent.some(one => isSame(one) && Math.abs(one.startedAt - startedAt) <= 10 * MINUTE)) return false
  const [post, ...others] = list.posts.filter(({ text }) => flatText(text) === wanted)
  if (!post || others.length || !POSTED.includes(post.status) || before?.shows !== list.shows) return false
  const time = timeOf(post.time)
  const isNew = time && time.end >= startedAt - 1000 && time.start <= Math.min(startedAt + 10 * MINUTE, now + MINUTE)
  return isNew === true && !before.posts.some(known => isSamePost(known, post))
}

/** A row may say its time in another way later on. */
function isSamePost(one: ListedPost, other: ListedPost): boolean {
  if (one.id && other.id) return one.id === other.id
  const [first, second] = [timeOf(one.time), timeOf(other.time)]
  const apart = first && second && (first.end < second.start || second.end < first.start)
  return flatText(one.text) === flatText(other.text) && !apart
}

const WRITTEN = /(\d{4})\D(\d{1,2})\D(\d{1,2})日?\s+(\d{1,2}):(\d{2})(?::(\d{2}))?$/

/** A time as the platform writes it, which is that of China, stands for the whole minute or second. */
function timeOf(text: string): { start: number; end: number } | undefined {
  const [, year, ...parts] = WRITTEN.exec(text) ?? []
  const [month, day, hour, minute, second] = parts.map(part => part?.padStart(2, '0'))
  const iso = year ? `${year}-${month}-${day}T${hour}:${minute}:${second ?? '00'}+08:00` : text
  const start = /T.*(Z|[+-]\d\d:\d\d)$/.test(iso) ? Date.parse(iso) : Number.NaN
  return Number.isNaN(start) ? undefined : { start, end: start + (year && !second ? MINUTE : 1000) - 1 }
}
