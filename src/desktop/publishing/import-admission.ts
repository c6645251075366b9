/*
 * Builds a check to be run repeatedly during one import. The account and mode are captured when
 * the check is made, not when it runs. Local mode needs no balance.
 */
import { insufficientCredits } from '../../shared/errors/credit-errors.ts'
import type { Account } from '../account/account.ts'
import { stillTrue } from '../base/still-true.ts'

/**
 * Marks the error itself, so its message and code survive.
 */
const refused = (error: Error) => Object.assign(error, { importAdmission: true })
const coded = (message: string, code: string) => refused(Object.assign(new Error(message), { code }))

/** A test that fails once somebody else is signed in, or when nobody could publish what is brought in. */
export function importAdmission(account: Account, mode: () => 'cloud' | 'local'): () => Promise<void> {
  const same = stillTrue(() => [account.server, account.token, account.revision, account.user?.id, mode()])
  const assertSame = () => {
    if (!same()) throw coded('账号或运行模式已变化，请重新导入', 'IMPORT_CONTEXT_CHANGED')
  }
  return async () => {
    assertSame()
    if (mode() === 'cloud') {
      const { balance } = await account.refresh().catch(error => {
        throw refused(error)
      })
      // The refresh was awaited, so the account may have changed meanwhile.
      assertSame()
      // An undefined balance fails here too, which makes the later `balance!` sound.
      if (!Number.isSafeInteger(balance) || balance! < 0)
        throw coded('暂时无法获取积分，请联网后重试', 'BALANCE_UNAVAILABLE')
      // A balance of 0 is refused, 1 is enough.
      if (balance! < 1) throw refused(insufficientCredits({ balance: balance!, required: 1 }))
    }
  }
}
