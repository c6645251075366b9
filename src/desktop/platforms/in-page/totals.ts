import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { only, textOf } from './elements.ts'
import { headerBlocks, namesIn, type UserRecord, userRecords } from './kuaishou-account.ts'
import { isAt, named, platforms } from './platforms.ts'
import { type Component, componentOf, countIn, personId, seen, texts } from './reading.ts'

// How many followers and works an account has, by what its own page says of it. A total that is missing, still loading
// or there twice stays away: none is ever made up.

export interface Total {
  count: number
  display: string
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

const FANS: Labels = {
  labels: ['粉丝', '粉丝数', '粉丝总数', '总粉丝数', '粉丝总量', '粉丝数量', '总粉丝'],
  others: /净增|新增|昨日|近7|近30|播放|点赞|关注|作品/,
  levels: 3,
  longest: 100,
}
const WORKS: Labels = {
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

const { douyin, kuaishou, channels, xiaohongshu, bilibili } = platforms
const at = (path: RegExp, { hosts }: { hosts: { creator: string } }) =>
  isAt(hosts.creator) && path.test(location.pathname)
const written = (count: number): Total => ({ count, display: count.toLocaleString('zh-CN') })
const totalIn = (display: string): Total | undefined => {
  const count = countIn(display)
  return count === undefined ? undefined : { count, display }
}

/** The one total among several places that say it. */
function agreed(totals: (Total | undefined)[]): Total | undefined {
  const found = totals.filter(total => total !== undefined)
  return new Set(found.map(({ count }) => count)).size === 1 ? found.at(-1) : undefined
}

function labelled(scope: HTMLElement, { labels, others, levels, longest, bare }: Labels): Total | undefined {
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

/** 视频号's card of the channel that the side names too. */
function channelCard(): HTMLElement | undefined {
  const { markup } = channels
  const card = at(/^\/platform(\/home)?\/?$/, channels) ? only(seen(named(markup.card))) : undefined
  const id = card && only(seen(named(markup.channelId), card))
  return id && textOf(id) ? card : undefined
}

function channelFans(): Total | undefined {
  const { markup } = channels
  const card = channelCard()
  const name = card && only(seen(named(markup.nickname), card))
  const side = only(seen(`${named(markup.sideAccount)} ${named(markup.sideName)}`))
  if (!name || !textOf(name) || (side && textOf(side) !== textOf(name))) return undefined
  const details = seen(named(markup.detail), card).filter(
    detail => seen('span', detail).filter(label => textOf(label) === '关注者').length === 1,
  )
  return agreed(
    details.map(detail => {
      const number = only(seen(named(markup.number), detail))
      return number && totalIn(textOf(number))
    }),
  )
}

/** 小红书's card of the person in the header; the page lists other people as well. */
function personalCard(): HTMLElement | undefined {
  const { markup } = xiaohongshu
  const card = at(/^\/new\/home$/, xiaohongshu) ? only(seen(named(markup.card))) : undefined
  const name = card && only(texts(seen(named(markup.cardName), card)))
  return name && name === only(texts(seen(`${named(markup.userInfo)} ${named(markup.nameBox)}`))) ? card : undefined
}

function noteFans(): Total | undefined {
  const { markup } = xiaohongshu
  const card = personalCard()
  const isOwn = card && texts(seen(named(markup.cardAccount), card)).some(text => /小红书账号\s*[:：]\s*\S/.test(text))
  const labels = isOwn ? seen(`${named(markup.cardStatistics)} span`, card).filter(one => textOf(one) === '粉丝数') : []
  const number = only(labels) && only(seen(named(markup.number), labels[0]!.parentElement!))
  return number && totalIn(textOf(number))
}

interface CoreUser {
  userId?: unknown
  userName?: unknown
  [total: string]: unknown
}

/** What 快手's components know of the person in the header; undefined when that is nobody. */
function coreUsers(): CoreUser[] | undefined {
  const block = at(/^\/(profile\/?)?$/, kuaishou) ? only(headerBlocks()) : undefined
  const name = block && only(namesIn(block))
  const user: UserRecord | undefined = block && userRecords(block)[0]
  const id = personId(user?.userId, 25)
  if (!name || !id || user?.logined !== true || user.userName !== name) return undefined
  const { markup } = kuaishou
  const components = seen(`${named(markup.creatorCentre)}, ${named(markup.headCard)}`).map(componentOf)
  return components.flatMap(component => {
    const { loading, userInfo, data } = (component ?? {}) as Component & Record<'userInfo' | 'data', Holder>
    const core = userInfo?.coreUserInfo ?? data?.coreUserInfo
    return !loading && core && String(core.userId) === id && core.userName === name ? [core] : []
  })
}
type Holder = { coreUserInfo?: CoreUser } | undefined

const whole = (value: unknown): number | undefined => {
  const count = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value
  return Number.isSafeInteger(count) && (count as number) >= 0 ? (count as number) : undefined
}
const counts = (users: CoreUser[], ...names: string[]) =>
  [...new Set(users.flatMap(user => names.map(name => whole(user[name]))))].filter(count => count !== undefined)

export function fansTotal(platform: PlatformId): Total | undefined {
  if (platform === 'channels') return channelFans()
  if (platform === 'xiaohongshu') return noteFans()
  if (platform === 'douyin') return labelled(document.body, FANS)
  const count = platform === 'kuaishou' ? only(counts(coreUsers() ?? [], 'fansNum')) : undefined
  return count === undefined ? undefined : written(count)
}

export function worksTotal(platform: PlatformId): Total | undefined {
  if (platform === 'kuaishou') return videoTotal()
  const scopes = {
    douyin: () => (at(/^\/(creator-micro\/home\/?)?$/, douyin) ? document.body : undefined),
    channels: channelCard,
    xiaohongshu: personalCard,
    bilibili: () => (at(/^\/platform\/(home|upload-manager)(\/|$)/, bilibili) ? document.body : undefined),
  }
  const scope = scopes[platform]()
  return scope && labelled(scope, WORKS)
}

function videoTotal(): Total | undefined {
  const users = coreUsers()
  if (!users) return undefined
  const found = counts(users, 'photoNum', 'publicPhotoCount', 'publishPhotoCount')
  if (found.length > 1) return undefined
  return found.length ? written(found[0]!) : labelled(document.body, WORKS)
}

/** Both totals, those that can be told. */
export const totals = (platform: PlatformId): { fans?: Total; works?: Total } => ({
  fans: fansTotal(platform),
  works: worksTotal(platform),
})
