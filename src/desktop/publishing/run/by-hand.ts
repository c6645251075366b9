import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import { sentByServices } from '../../platforms/engine/evidence.ts'
import type { HandSign } from '../../platforms/engine/manual-publication.ts'

// The user may press the platform's own button at any time that they see its page. Whatever the platform, its window shows
// that in one of three ways.

const NOTICE = 'KESTO_SUCCESS_NOTICE'

/**
 * Tells of every post that leaves the window, and of what a page shows after one; ours are among them. Once ours has left,
 * the page may still show its form as if nothing had: then no other follows.
 */
export function watchForPosts(
  window: PlatformWindow,
  posted: string[],
  { delivery, seen }: { delivery(): Delivery | undefined; seen(sign: HandSign): void },
): void {
  let left: string | undefined
  const look = () => {
    if (posted.some(address => isSamePage(address, window.url))) seen('aftermath')
  }
  window.on('posting', hold => {
    const now = delivery()
    const attempt = now?.publishAttempt?.attemptId
    if (attempt && attempt === left && !maySendAnew(now!)) return hold()
    left = attempt
    seen('request')
  })
  window.on('moved', look)
  window.on('document', () => {
    look()
    window.call('watchSuccess', { line: NOTICE }, { readOnly: true }).catch(() => {}) // it has gone on
  })
  window.on('info', line => {
    if (line === NOTICE) seen('aftermath')
  })
}

/** A form that was clicked does so by itself, and so does every page once the platform has seen its user. */
const maySendAnew = (delivery: Delivery): boolean =>
  delivery.status === 'verification_required' || (delivery.status === 'submitting' && !sentByServices(delivery))

function isSamePage(one: string, other: string): boolean {
  const [{ origin, pathname }, seen] = [new URL(one), new URL(other)]
  return origin === seen.origin && pathname === seen.pathname.replace(/(.)\/$/, '$1')
}
