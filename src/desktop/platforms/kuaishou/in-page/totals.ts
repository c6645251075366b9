import { only } from '../../engine/in-page/elements.ts'
import { named, platforms } from '../../engine/in-page/platforms.ts'
import { type Component, componentOf, personId, personName, seen } from '../../engine/in-page/reading.ts'
import { at, labelled, type Totals, WORKS, written } from '../../engine/in-page/totals.ts'
import { headerBlocks, namesIn, type UserRecord, userRecords } from './account.ts'
import { markup } from './markup.ts'

const { kuaishou } = platforms

interface CoreUser {
  userId?: unknown
  userName?: unknown
  [total: string]: unknown
}

/** What the page's components know of the person in the header; undefined when that is nobody. */
function coreUsers(): CoreUser[] | undefined {
  const block = at(/^\/(profile\/?)?$/, kuaishou) ? only(headerBlocks()) : undefined
  const name = block && only(namesIn(block))
  const user: UserRecord | undefined = block && userRecords(block)[0]
  const id = personId(user?.userId, 25)
  if (!name || !id || user?.logined !== true || personName(user.userName) !== name) return undefined
  const components = seen(`${named(markup.creatorCentre)}, ${named(markup.headCard)}`).map(componentOf)
  return components.flatMap(component => {
    const { loading, userInfo, data } = (component ?? {}) as Component & Record<'userInfo' | 'data', Holder>
    const core = userInfo?.coreUserInfo ?? data?.coreUserInfo
    return !loading && core && String(core.userId) === id && personName(core.userName) === name ? [core] : []
  })
}
type Holder = { coreUserInfo?: CoreUser } | undefined

const whole = (value: unknown): number | undefined => {
  const count = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value
  return Number.isSafeInteger(count) && (count as number) >= 0 ? (count as number) : undefined
}
const counts = (users: CoreUser[], ...names: string[]) =>
  [...new Set(users.flatMap(user => names.map(name => whole(user[name]))))].filter(count => count !== undefined)

export function totals(): Totals {
  const users = coreUsers()
  if (!users) return {}
  const fans = only(counts(users, 'fansNum'))
  const works = counts(users, 'photoNum', 'publicPhotoCount', 'publishPhotoCount')
  return {
    fans: fans === undefined ? undefined : written(fans),
    // Those that contradict each other say nothing.
    works: works.length ? (works.length === 1 ? written(works[0]!) : undefined) : labelled(document.body, WORKS),
  }
}
