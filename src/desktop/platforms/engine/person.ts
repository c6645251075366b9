import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { servicesOf } from './evidence.ts'
import type { PublishRun, SeenIdentity } from './publish-run.ts'
import { waitFor } from './waiting.ts'

// A work is posted for the person for whom its delivery was made, and for nobody else who may have logged in since.
// People have namesakes and give themselves other names: an id decides as soon as anybody has told one.

export interface Person {
  /** On some platforms only the services of the page for posts tell it. */
  id?: string
  /** As the account has it now, while that is still the same person's. */
  name?: string
}

export function personOf(
  delivery: Delivery,
  { platformUserId, platformName }: { platformUserId?: string; platformName?: string },
): Person {
  const known = delivery.platformUserId || servicesOf(delivery).uid
  const isOther = !!known && known !== platformUserId
  return { id: known || platformUserId || undefined, name: (isOther && delivery.platformName) || platformName }
}

/** What the user is told when somebody else is logged in. An id decides, a name only where there is none. */
export function strangerIssue({ id, name }: Person, seen: SeenIdentity): string | undefined {
  const isTold = !!id && !!seen.platformUserId
  if (isTold ? id === seen.platformUserId : !name || name === seen.name) return
  const [wanted, there] =
    name && seen.name && name !== seen.name
      ? [name, seen.name]
      : [`${name}（${id}）`, `${seen.name}（${seen.platformUserId}）`]
  const renamed = isTold ? '' : '；如果只是改了名字，请在“平台账号”中检测登录状态'
  return `当前登录的是“${there}”，这条作品要发布到“${wanted}”，请登录原账号后继续${renamed}`
}

/** A page that is loading, or leads to another, says nothing of who is there. */
export const PATIENCE = { every: 1000, limit: 15_000 }

/** What a platform may say instead of who is there. */
export const ISSUES = {
  rate_limited: '平台提示访问频繁，请稍后再试，避免反复刷新',
  scan_failed: '扫码未完成或二维码已过期，请在平台页面重新扫码',
  network_error: '平台提示网络异常，请检查网络后重试',
}

/** Who is logged in, as soon as the page says anything about that. Fails with what it says instead: no login is lost. */
export async function whoIsThere(run: PublishRun): Promise<SeenIdentity | undefined> {
  let issue: SeenIdentity['issue']
  const found = await waitFor(run, PATIENCE, async () => {
    const seen = await run.identity().catch(() => undefined)
    issue = seen?.issue
    return seen && (seen.loggedIn || seen.loggedOut || seen.verificationRequired) && seen
  })
  if (!found && issue) throw new Error(ISSUES[issue])
  return found
}

/** Why a delivery has to wait for another login, and whose was there. */
export type PersonStop = Pick<Delivery, 'message' | 'refusedLogin'>

export const waitForLogin = (stop: PersonStop): Partial<Delivery> => ({
  status: 'login_required',
  refusedLogin: undefined,
  ...stop,
})

/** Keeps a delivery from anybody but its person. Their id, once it was told, stays with it and with the account. */
export function strangerStop(run: PublishRun, seen: SeenIdentity | undefined): PersonStop | undefined {
  const { platform, platformUserId: known } = run.delivery
  const { name } = platformMetadata[platform]
  if (!seen?.loggedIn) return { message: `尚未确认${name}账号身份，请重新登录同步账号后继续` }
  const message = strangerIssue(run.person, seen)
  if (message) return { message, refusedLogin: seen.name }
  if (!known && seen.platformUserId) run.update({ platformUserId: seen.platformUserId })
  run.rememberLogin(seen)
}
