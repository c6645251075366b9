import { textOf } from './elements.ts'
import { isAt } from './platforms.ts'
import { countIn, seen, texts } from './reading.ts'

// How many followers and works an account has, by what its own page says of it. A total that is missing, still loading
// or there twice stays away: none is ever made up.

export interface Total {
  count: number
  display: string
}

/** Both, as far as they can be told. */
export interface Totals {
  fans?: Total
  works?: Total
}

/** What counts as a total in a page's text, and which words say that a region is about something else. */
interface Labels {
  labels: string[]
  others: RegExp
  levels: number
  longest: number
  /** Stands alone only, never in one text with its number. */
  bare?: string
}

export const FANS: Labels = {
  labels: ['粉丝', '粉丝数', '粉丝总数', '总粉丝数', '粉丝总量', '粉丝数量', '总粉丝'],
  others: /净增|新增|昨日|近7|近30|播放|点赞|关注|作品/,
  levels: 3,
  longest: 100,
}
export const WORKS: Labels = {
  labels:
    '作品 作品数 作品数量 已发布作品 已发布作品数 发布作品数 视频数 视频数量 投稿数 稿件数 笔记数 笔记数量 发布笔记 笔记总数'.split(
      ' ',
    ),
  others: /新增|昨日|近7|近30|播放|点赞|粉丝|推荐|草稿|待发布|审核中|未通过/,
  levels: 2,
  longest: 75,
  bare: '作品',
}
const PLAIN = 'span, p, div, dt, small, strong'
const VALUES = 'span, p, div, dd, strong, b'

export const at = (path: RegExp, { hosts }: { hosts: { creator: string } }) =>
  isAt(hosts.creator) && path.test(location.pathname)
export const written = (count: number): Total => ({ count, display: count.toLocaleString('zh-CN') })
export const totalIn = (display: string): Total | undefined => {
  const count = countIn(display)
  return count === undefined ? undefined : { count, display }
}

/** The one total among several places that say it. */
export function agreed(totals: (Total | undefined)[]): Total | undefined {
  const found = totals.filter(total => total !== undefined)
  return new Set(found.map(({ count }) => count)).size === 1 ? found.at(-1) : undefined
}

export function labelled(scope: HTMLElement, { labels, others, levels, longest, bare }: Labels): Total | undefined {
  const direct = new RegExp(`^(?:${labels.filter(label => label !== bare).join('|')})\\s*[:：]?\\s*(\\d.*)$`, 's')
  const totals = seen(PLAIN, scope).flatMap(element => {
    const text = textOf(element)
    const value = direct.exec(text)?.[1]
    if (value) return totalIn(value)
    if (!labels.includes(text)) return undefined
    let region = element.parentElement
    for (let level = 0; region && level < levels; level++, region = region.parentElement) {
      const about = textOf(region)
      if (about.length > longest || others.test(about)) return undefined
      const beside = seen(VALUES, region).filter(one => !one.contains(element) && !element.contains(one))
      const total = agreed(texts(beside).map(totalIn))
      if (total) return total
    }
    return undefined
  })
  return agreed(totals)
}
