import type { BilibiliCatalog, PlatformAccount } from '../../../shared/publishing/account.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { CoverAspect } from '../../../shared/publishing/draft.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { Key } from '../../browser/keys.ts'
import type { Person } from './person.ts'

// All that a publisher has in its hands: one delivery, from taking its window to giving it back. Publishing makes it;
// a publisher keeps no records, windows or accounts of its own, and reports only by `update`.

/** The delivery's own window on the platform's site, logged in as its account. */
export interface PublishPage {
  /** The session of the window; a delivery's `uploadSession` names the one that holds its video. */
  readonly id: string
  readonly url: string
  readonly open: boolean
  /** The platform has refused the last post that left it, or wants to see its user first. */
  readonly refused: boolean
  /** Why, in its own words. */
  readonly refusal?: string
  navigate(url: string, options?: { force?: boolean }): Promise<void>
  /**
   * Calls a script that is installed in the page, by name, with JSON. Refused once the window, the account, the draft or
   * the file is another one; a call that changes something is refused as well while the account has to wait.
   */
  call<Result>(script: string, argument?: unknown, options?: { readOnly?: boolean; limit?: number }): Promise<Result>
  /** Gives a local file to the one marked file input; `pierce` looks in shadow roots too. */
  setFile(selector: string, file: string, options?: { pierce?: boolean }): Promise<void>
  point(kind: 'move' | 'click', x: number, y: number): Promise<void>
  type(text: string): Promise<void>
  press(key: Key): Promise<void>
  show(): Promise<void>
  /** Until the answer is called no request to this path leaves the document, whichever host it is for. */
  withhold(path: string): Promise<() => Promise<unknown>>
  /** Takes the page's static files from the next host that has them; false when there is none left. */
  nextMirror(): boolean
  resetMirrors(): void
  /** What the page's own scripts report through the console, from its main frame only. */
  onReceipt(prefix: string, listener: (text: string) => void): () => void
}

/** Who is logged in, as far as the page says. */
export interface SeenIdentity {
  loggedIn: boolean
  loggedOut: boolean
  name: string
  platformUserId?: string
  verificationRequired?: boolean
  issue?: 'rate_limited' | 'scan_failed' | 'network_error'
  profilePending?: boolean
  loginConflict?: boolean
}

/** What the settings say of a platform. */
export interface PlatformSite {
  origin: string // of its pages for creators
  domain: string
  /** Posts may go through the services of its pages, where these can say all that the draft asks for. */
  apiEnabled: boolean
}

export interface PublishRun {
  /** The live record: a cancellation made elsewhere shows at once. */
  readonly delivery: Delivery
  /** What else goes or went to the same account. */
  readonly others: Delivery[]
  readonly account: PlatformAccount
  readonly site: PlatformSite
  /** The finished video; fails when it is gone. */
  work(): { file: string; width: number; height: number; config: Record<string, unknown> }
  /** On disk when it returns. A cancelled delivery stays as it is. */
  update(values: Partial<Delivery>): void
  coverFile(id: string): string
  captureCover(seconds: number, aspect: CoverAspect): Promise<string>

  /** The delivery's window while it is still its own. */
  readonly page: PublishPage | undefined
  openPage(url: string): Promise<PublishPage>
  /** Looks at another page with the account's login, in an unseen window that is closed afterwards. */
  aside<Result>(url: string, look: (page: PublishPage) => Promise<Result>): Promise<Result>
  /** Closes the delivery's window without asking; fails when it stays open. */
  closePage(): Promise<void>

  /** Credits are held for it and nothing has changed since; refuses otherwise. */
  guard(): Promise<void>
  /** Throws unless something may be sent from this window right now. */
  assertCanSubmit(): void
  /** Steps that build and send, one at a time for an account. */
  critical<Result>(work: () => Promise<Result>): Promise<Result>
  /** One typist at a time on this machine: real focus is in one place. */
  typing<Result>(work: () => Promise<Result>): Promise<Result>

  /** For whom the delivery was made. */
  readonly person: Person
  /** Who is logged in now. Some platforms are asked in a window of their own, so not at every look. */
  identity(): Promise<SeenIdentity>
  /** What the platform lets the account choose from for its posts, as it last said. */
  readonly choices: BilibiliCatalog | undefined
  /** Has it say so again; where that fails, its last word stands. */
  refreshChoices(): Promise<void>
  rememberLogin(identity: SeenIdentity): void
  /** The account has to log in again, or to pass a check. */
  loginLost(options?: { verification?: boolean; unconfirmed?: boolean }): void

  /** True once the user, the owner or the end of the application has stopped this run; then it writes nothing more. */
  readonly stopped: boolean
  readonly signal: AbortSignal
  /** The one clock of all waits: ends early, with false, when the run is stopped. */
  wait(milliseconds: number): Promise<boolean>
  /** Of that clock, for limits; what is written down carries the real time. */
  now(): number
}

/** What a platform brings to publishing. */
export interface Publisher {
  /**
   * Takes the delivery from where it stands as far as it gets: until it is published, or stopped for the user. Called
   * again after the user continued or approved it. It is over when this returns; what it throws is recorded on the
   * delivery, as "unknown" once something may have been sent.
   */
  publish(run: PublishRun): Promise<void>
  /** Looks whether a post that nobody has confirmed is there after all, in the window that sent it. Sends nothing. */
  check(run: PublishRun): Promise<LateCheckResult>
  /** That can be told without the window that sent it. */
  checksAlone?: boolean
}

export type Publishers = Partial<Record<PlatformId, Publisher>>
