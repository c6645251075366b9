import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { PublishRun, SeenIdentity } from './publish-run.ts'
import { waitFor } from './waiting.ts'

// A work is posted for the person for whom its delivery was made, and for nobody else who may have logged in since.

/** As the platform told of them when the delivery was made. */
export interface Person {
  /** Not every platform's pages tell one. */
  id?: string
  name?: string
}

/** Deliveries from before that was noted go by their account. */
export const personOf = (
  { platformUserId, platformName }: Delivery,
  account: { platformUserId?: string; platformName?: string },
): Person =>
  platformUserId || platformName
    ? { id: platformUserId, name: platformName }
    : { id: account.platformUserId, name: account.platformName }

/** What the user is told when somebody else is logged in. An id decides, a name only where there is none. */
export function strangerIssue({ id, name }: Person, seen: SeenIdentity): string | undefined {
  const same = id && seen.platformUserId ? id === seen.platformUserId : !name || name === seen.name
  if (same) return
  const [wanted, there] =
    name && seen.name && name !== seen.name
      ? [name, seen.name]
      : [`${name}（${id}）`, `${seen.name}（${seen.platformUserId}）`]
  return `当前登录的是“${there}”，这条作品要发布到“${wanted}”，请登录原账号后继续`
}

const PATIENCE = { every: 1000, limit: 15_000 }

/** Who is logged in, as soon as the page says anything about that. */
export const whoIsThere = (run: PublishRun): Promise<SeenIdentity | undefined> =>
  waitFor(run, PATIENCE, async () => {
    const seen = await run.identity().catch(() => undefined)
    return seen && (seen.loggedIn || seen.loggedOut || seen.verificationRequired) && seen
  })

export const unknownPerson = ({ platform }: Delivery): string =>
  `尚未确认${platformMetadata[platform].name}账号身份，请重新登录同步账号后继续`
