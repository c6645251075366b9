import { innermost, only, textOf } from '../../engine/in-page/elements.ts'
import { distinct, seen } from '../../engine/in-page/reading.ts'
import type { ListedPost, PostList } from '../post-list.ts'
import { shown } from './everywhere.ts'

// The list of posts in each of its looks. A list that isn't whole, or not all there, is no list: then there is nothing.

export function readPosts(): PostList | undefined {
  if (location.pathname !== '/platform/post/list' || shown(LOADING).length) return
  const lists = shown('.post-list')
  if (lists.length) return usualList(only(lists))
  return table(only(shown('table'))) ?? cards()
}

const LOADING = '.weui-desktop-loading, .loading-wrap, .primary-loading, .default-loading, [aria-busy=true]'

function usualList(list?: HTMLElement): PostList | undefined {
  const tab = list && only(seen('.post-list-header .weui-desktop-tab__nav_current', list))
  const count = tab && /^(?:最近视频|视频\s*[（(](\d+)[）)])$/.exec(textOf(tab))
  const searches = list && seen('.search-wrap input', list).some(field => (field as HTMLInputElement).value.trim())
  if (!count || searches) return
  const items = seen('.list-wrapper:not(.draft-list-wrapper) .post-feed-item', list)
  const isEmpty = count[1] === '0' && seen('.none-post .tip', list).length === 1
  const posts = items.map(postIn)
  if (items.length ? posts.includes(undefined) : !isEmpty) return
  return { shows: 'caption', posts: posts as ListedPost[] }
}

/** Each row is in exactly one state; only a published one tells its time. */
const STATES = {
  '.posted-info': '已发表',
  '.post-processed-fail': '发表失败',
  '.unposted-info': '等待定时发表',
  '.running-cover .status-text': '转码中',
}

function postIn(item: HTMLElement): ListedPost | undefined {
  const title = only(seen('.center-info > .desc > .post-title', item))
  const state = only(Object.entries(STATES).filter(([place]) => seen(place, item).length))
  if (!title || !textOf(title) || !state) return
  const time = only(seen('.posted-info .post-time .time-label', item))
  return { text: textOf(title), time: time ? textOf(time) : '', status: state[1], id: idOf(item) }
}

const idOf = ({ dataset }: HTMLElement) => dataset.postId ?? dataset.objectId ?? ''

const HEADS = [/^(视频|作品|内容|视频内容|作品内容|标题)$/, /^(发布时间|发表时间|发布于|发表日期)$/, /状态$/]

function table(found?: HTMLElement): PostList | undefined {
  const heads = found ? seen('thead th', found).map(textOf) : []
  const columns = HEADS.map(name => heads.findIndex(head => name.test(head)))
  if (!found || columns.includes(-1)) return
  const posts = seen('tbody tr', found).map(row => {
    const cells = seen('td', row)
    const [text, time, status] = columns.map(column => (cells[column] ? textOf(cells[column]) : ''))
    return { text: text!, time: time!, status: status!, id: idOf(row) }
  })
  return posts.length ? { shows: 'title', posts } : undefined
}

const DATE = /^(发布于|发表于|发布时间|发表时间)?\s*[:：]?\s*\d{4}\D\d{1,2}\D\d{1,2}日?\s+\d{1,2}:\d{2}/
const STATUS = /^(审核中|已发表|已发布|审核通过|草稿|已保存|审核失败|已下架|未发布|等待发表|转码中)$/
const TITLES = '.post-title, .video-title, .feed-title, .post-desc, .video-desc, .description, [data-post-title]'

/** A card is the smallest part around a time that also holds one title, one state and a picture. */
function cardAround(time: HTMLElement): ListedPost | undefined {
  for (let card = time.parentElement; card && card !== document.body; card = card.parentElement) {
    const title = only(seen(TITLES, card))
    const status = only(innermost(seen('p, span, div', card).filter(one => STATUS.test(textOf(one)))))
    if (title && status && seen('img, video', card).length)
      return { text: textOf(title), time: textOf(time), status: textOf(status), id: idOf(card) }
  }
  return undefined
}

function cards(): PostList | undefined {
  const times = innermost(shown('time, p, span, div').filter(element => DATE.test(textOf(element))))
  const posts = times.map(cardAround)
  return posts.length && !posts.includes(undefined) ? { shows: 'title', posts: distinct(posts) } : undefined
}
