import type { PublishingHandlers } from '../../shared/publishing/operations.ts'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { PublishAccounts } from './run/host.ts'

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
  operations: Pick<PublishingHandlers, AccountOperation>
  /** What the screens read of accounts. */
  snapshot(): Omit<PublishingSnapshot, 'tasks' | 'works' | 'publishing' | 'publishQueue' | 'workNameSync' | 'trash'>
  avatar(accountId: string): string | undefined
  /** With its logins, and every window that is open for it. */
  remove(accountId: string): Promise<void>
  /** Looks after the accounts of whoever has signed in. */
  start(): void
  /** Ends every window, login and check. */
  stop(): Promise<void>
}
