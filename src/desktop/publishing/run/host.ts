import type { BilibiliCatalog, PlatformAccount } from '../../../shared/publishing/account.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { CoverAspect } from '../../../shared/publishing/draft.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { PlatformSite, Publishers, PublishRun, SeenIdentity } from '../../platforms/engine/publish-run.ts'

// What running deliveries stands on: the records, the accounts with their browsers, credits and the platforms.

export interface DeliveryRecords {
  /** The signed-in account's deliveries in the order they were made; none while nobody is signed in. */
  deliveries(): Delivery[]
  delivery(id: string): Delivery
  /** On disk when it returns. A cancelled delivery stays as it is. */
  update(id: string, values: Partial<Delivery>): Delivery
  /** All of them or none, in one write. */
  cancel(ids: string[]): Delivery[]
  work(id: string): ReturnType<PublishRun['work']>
  coverFile(id: string): string
  captureCover(workId: string, seconds: number, aspect: CoverAspect): Promise<string>
  /** What was on its way says that it was stopped, in one write. */
  stopAll(): void
}

export interface PublishAccounts {
  /** A test that holds while the same person is signed in to the application. */
  sameSession(): () => boolean
  account(id: string): PlatformAccount
  /** A new window for one delivery; the address loads behind its back. */
  openWindow(accountId: string, url: string, options: { show: boolean; purpose: string }): Promise<PlatformWindow>
  /** Where the account logs in, its home on the platform, and where a page leads on to after a post. */
  addresses(accountId: string): { login: string; home: string; posted: string[] }
  inspect(accountId: string, window: PlatformWindow): Promise<SeenIdentity>
  /** What the account may choose from for its posts, as the platform last said. */
  choices(accountId: string): BilibiliCatalog | undefined
  refreshChoices(accountId: string): Promise<void>
  remember(accountId: string, identity: SeenIdentity): void
  loginLost(accountId: string, options?: { verification?: boolean; unconfirmed?: boolean }): void
}

/** Its time may run faster than ours; what is written down carries the real one. */
export interface Clock {
  now(): number
  wait(milliseconds: number, signal: AbortSignal): Promise<void>
}

export interface PublishHost {
  records: DeliveryRecords
  accounts: PublishAccounts
  credits: { guard(deliveryId: string): Promise<void> }
  publishers: Publishers
  site(platform: PlatformId): PlatformSite
  clock: Clock
}
