/*
 * Merges what the pages of one window and its popups reported into a single identity. `identityIn`
 * first strips name and login from pages off the creators' site, lets a rate limit outrank the
 * rest, and then accepts a person only if the remaining reports agree. Otherwise it answers
 * `NOBODY` with the reasons as flags. The two helpers weigh pages that say "logged out", each
 * platform's `loggedOutBy` deciding whose word counts.
 */
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { AccountProbeState } from '../engine/in-page/account-state.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { platforms } from '../platforms.ts'

/**
 * Both flags false means undecided, which is not the same as logged out. The object is shared and
 * `inspect` returns it as it is, so spread it and don't change it.
 */
export const NOBODY: AccountIdentity = { loggedIn: false, loggedOut: false, name: '' }

/** What one document said, and where it stands. */
export interface SeenDocument extends AccountProbeState {
  /** On the platform's site for creators: only that names an account. */
  atHome: boolean
  /** In the window itself, not in a popup. */
  first: boolean
}

/**
 * Drops undefined and empty values too: the names '' and 'A' count as one name, not as a
 * disagreement.
 */
const distinct = <T>(values: (T | undefined)[]) => [...new Set(values.filter(value => value))] as T[]

export function identityIn(platform: PlatformId, seen: SeenDocument[], { loggingIn = false } = {}): AccountIdentity {
  const documents = seen.map(one => (one.atHome ? one : { ...one, loggedIn: false, name: '' }))
  if (documents.some(({ issue }) => issue === 'rate_limited')) return { ...NOBODY, issue: 'rate_limited' }
  const first = documents.find(one => one.first)
  const verificationRequired = documents.some(one => one.verificationRequired)
  // While somebody is logging in, a page that still says logged out doesn't cancel one that
  // already names the person.
  const conflict = !loggingIn && contradicts(platform, documents, first)
  const known = conflict ? [] : documents.filter(({ loggedIn }) => loggedIn)
  const names = distinct(known.map(({ name }) => name))
  const ids = distinct(known.map(({ platformUserId }) => platformUserId))
  // An id may be missing, but one name with two ids is not one person.
  if (names.length === 1 && ids.length <= 1 && !verificationRequired) {
    const pictures = distinct(known.map(({ avatarUrl }) => avatarUrl))
    const { fansCount, fansDisplay } = known.find(one => one.fansCount !== undefined) ?? {}
    return {
      loggedIn: true,
      loggedOut: false,
      name: names[0]!,
      ...(ids.length && { platformUserId: ids[0] }),
      ...(pictures.length === 1 && { avatarUrl: pictures[0] }),
      ...(fansCount !== undefined && { fansCount, fansDisplay: fansDisplay ?? String(fansCount) }),
    }
  }
  const loggedOut = !verificationRequired && isLoggedOut(platform, documents, first)
  const flags = ['chooseAccount', 'profilePending', 'loginComplete'] as const
  const issue = documents.find(one => one.issue)?.issue
  const oauthStage = documents.find(one => one.oauthStage)?.oauthStage
  return {
    ...NOBODY,
    loggedOut,
    ...(conflict && !loggedOut && { loginConflict: true }),
    ...(issue && { issue }),
    ...(oauthStage && { oauthStage }),
    ...(verificationRequired && { verificationRequired }),
    ...Object.fromEntries(flags.filter(flag => documents.some(one => one[flag])).map(flag => [flag, true])),
  }
}

function contradicts(platform: PlatformId, documents: SeenDocument[], first?: SeenDocument): boolean {
  const { loggedOutBy } = platforms[platform].identity
  const atHome = documents.some(one => one.atHome && one.loggedOut)
  return loggedOutBy !== undefined && (atHome || (loggedOutBy === 'any' && first?.loggedOut === true))
}

function isLoggedOut(platform: PlatformId, documents: SeenDocument[], first?: SeenDocument): boolean {
  const { loggedOutBy } = platforms[platform].identity
  const telling = loggedOutBy === 'home' ? documents.filter(({ atHome }) => atHome) : documents
  const alone = loggedOutBy === 'any' || (loggedOutBy === 'home' && first?.atHome)
  const itself = alone && first?.loggedOut === true
  // `every` is true for an empty list, so without the length check no report at all would count as
  // logged out.
  return itself || (telling.length > 0 && telling.every(({ loggedOut }) => loggedOut))
}
