import type { PublishingHandlers } from '../../shared/publishing/operations.ts'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { AccountDeliveries } from '../platforms/accounts/deliveries.ts'
import type { PublicationContext } from './records/generation-request.ts'
import type { PublishAccounts, PublishHost } from './run/host.ts'

type AccountOperation =
  | 'addPlatformAccount'
  | 'savePlatformAccount'
  | 'saveGlobalPublishDefaults'
  | 'syncGlobalPublishDefaults'
  | 'savePlatformPublishDefaults'
  | 'checkAllPlatformAccounts'
  | 'fillPlatformCredentials'
  | 'checkPlatformAccount'
  | 'openPlatformBackend'
  | 'loginPlatform'
  | 'refreshBilibiliPartitions'

/** The accounts on the platforms, as publishing stands on them. */
export interface PlatformService extends PublishAccounts {
  /** The key of the signed-in person's records, or nothing. */
  owner(): string | undefined
  site: PublishHost['site']
  operations: Pick<PublishingHandlers, AccountOperation>
  /** What the screens read of accounts. */
  snapshot(): Pick<PublishingSnapshot, 'platformAccounts' | 'platformLogins'> & Partial<PublishingSnapshot>
  bilibiliLists(): Pick<PublicationContext, 'bilibiliPartitions' | 'bilibiliCreationStatements'>
  avatar(accountId: string): string | undefined
  /** With its logins, and every window that is open for it. */
  remove(accountId: string): Promise<void>
  /** Looks after the accounts of whoever has signed in, as far as their deliveries leave them free. */
  start(deliveries: AccountDeliveries): void
  /** Ends every window, login and check. */
  stop(): Promise<void>
}
