import services from '../../../../config/cloud-services.json' with { type: 'json' }
import type { Account } from '../../account/account.ts'
import { hash } from '../../base/digest.ts'

/** The account server by the one name under which records are kept, however the setting spells it. */
export function accountNamespace(server: string, same: readonly string[] = services.sameServers): string {
  return same.includes(server) ? same[0]! : server
}

/** The key of the signed-in person's records: the same person of another server has another one. */
export const ownerOf = ({ token, user, server }: Pick<Account, 'token' | 'user' | 'server'>): string | undefined =>
  token && user?.id ? hash(`${accountNamespace(server)}\0${user.id}`) : undefined
