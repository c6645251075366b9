import type { AccountSnapshot } from '../../shared/account/account.ts'
import { nobody } from '../state/shell-state.ts'
import { host } from './bridge.ts'

// The signed-in account as the back end last told it.

let current = nobody
let reading: Promise<AccountSnapshot> | undefined

/** Told of every account that arrives. */
export const accountListeners: ((account: AccountSnapshot) => void)[] = []

export const account = (): AccountSnapshot => current

export function keepAccount(account: AccountSnapshot): AccountSnapshot {
  current = account
  for (const listener of accountListeners) listener(account)
  return account
}

/** Asks for the account; callers share one read, and an answer that something newer overtook is dropped. */
export function readAccount(): Promise<AccountSnapshot> {
  const before = current
  reading ??= host
    .account()
    .then(answer => (current === before ? keepAccount(answer) : current))
    .finally(() => {
      reading = undefined
    })
  return reading
}

/** Tells whether still the same user is signed in, however long the work in between took. */
export function sameUser(): () => boolean {
  const user = current.user?.id
  return () => current.user?.id === user
}
