import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { SeenIdentity } from '../../platforms/engine/publish-run.ts'
import type { PublishHost } from './host.ts'

const LOADING = 30_000

/** Who is logged in in a window, as soon as its page says anything about that: one that still loads says nothing yet. */
export async function whoIsAt(
  { accounts, clock }: Pick<PublishHost, 'accounts' | 'clock'>,
  accountId: string,
  window: PlatformWindow,
  signal = new AbortController().signal,
): Promise<SeenIdentity | undefined> {
  for (const end = clock.now() + LOADING; !signal.aborted && clock.now() < end; await clock.wait(1000, signal)) {
    const seen = await accounts.inspect(accountId, window).catch(() => undefined)
    if (seen?.loggedIn || seen?.loggedOut || seen?.verificationRequired || seen?.issue) return seen
  }
}
