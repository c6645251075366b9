import type { AccountSnapshot } from '../../../shared/account/account.ts'
import { Scope } from '../../kit/scope.ts'
import { shell } from '../../state/shell-state.ts'

// Whose publishing it is. Answers that were asked for somebody else, or in another project, are dropped by
// `fresh(answer, session, project)`.

/** Names the signed-in person and this session of theirs. */
export const publishScope = ({ loggedIn, user, sessionRevision }: AccountSnapshot = shell.data.account): string =>
  loggedIn ? JSON.stringify([user?.id || user?.username || 'signed-in', sessionRevision ?? 0]) : 'signed-out'

export const session = new Scope()
export const project = new Scope()

/** Somebody signed in or out: what was written, chosen and opened in the last session is forgotten. */
export const sessionListeners: (() => void)[] = []

let current = ''

/** Before every drawing. */
export function keepScopes(): void {
  const now = publishScope()
  session.enter(now)
  project.enter(`${now} ${shell.projectId}`)
  if (now === current) return
  current = now
  for (const listener of sessionListeners) listener()
}
