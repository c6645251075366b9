import type { AccountSnapshot } from '../../shared/account/account.ts'
import { nobody } from '../state/shell-state.ts'
import { host } from './bridge.ts'

// The signed-in account as the back end last told it.

let current = nobody

/** Told of every account that arrives. */
export const accountListeners: ((account: AccountSnapshot) => void)[] = []

export const currentAccount = (): AccountSnapshot => current

/** An answer from before the last sign-in or sign-out comes too late. */
export function keepAccount(account: AccountSnapshot): AccountSnapshot {
  if (account.sessionRevision < current.sessionRevision) return current
  current = account
  for (const listener of accountListeners) listener(account)
  return account
}

/** Who is signed in, without waiting for the account server. */
export const knownAccount = async (): Promise<AccountSnapshot> => keepAccount(await host.knownAccount())

const ask = () => host.account().then(keepAccount)

const YOUNG = 2000 // ms
let reading: { since: number; answer: Promise<AccountSnapshot> } | undefined

/**
 * Asks the account server. Nothing that the user does waits for this: it may hang. Callers share one question, but not
 * one that may be lost.
 */
export function readAccount(): Promise<AccountSnapshot> {
  if (reading && Date.now() - reading.since < YOUNG) return reading.answer
  const own = {
    since: Date.now(),
    answer: ask().finally(() => {
      if (reading === own) reading = undefined
    }),
  }
  reading = own
  return own.answer
}

const PATIENCE = 10_000

/** The account as it is right now, such as for what is about to be paid: fails soon when it can't be had. */
export function confirmedAccount(): Promise<AccountSnapshot> {
  const late = new Promise<never>((_, reject) => {
    setTimeout(() => reject(new Error('连接服务超时，请稍后重试')), PATIENCE)
  })
  return Promise.race([ask(), late])
}

/** Tells whether still the same user is signed in, however long the work in between took. */
export function sameUser(): () => boolean {
  const user = current.user?.id
  return () => current.user?.id === user
}
