import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { HandSign } from '../../platforms/engine/manual-publication.ts'

// The user may press the platform's own button at any time that they see its page. Whatever the platform, its window shows
// that in one of three ways, and hears what the platform says to it.

const NOTICE = 'KESTO_SUCCESS_NOTICE'
const HELD = '上一次发布还没有结果，为避免重复，这次没有发出去。请先查看作品列表，再回到岚音口播确认结果'

/**
 * Tells of every post that leaves the window, of its refusal, and of what a page shows after one; ours are among them. The
 * next one leaves only when the platform has refused the last: its user may have passed a check since, or mended what was
 * wrong.
 */
export function watchForPosts(window: PlatformWindow, posted: string[], seen: (sign: HandSign) => void): void {
  const look = () => {
    if (posted.some(address => isSamePage(address, window.url))) seen('aftermath')
  }
  window.on('posting', hold => {
    if (window.posted !== 'sent') return seen(window.posted ? 'retry' : 'request')
    hold()
    window.call('explain', { text: HELD }, { readOnly: true }).catch(() => {}) // it has gone on
  })
  window.on('refused', () => seen('refusal'))
  window.on('moved', look)
  window.on('document', () => {
    look()
    window.call('watchSuccess', { line: NOTICE }, { readOnly: true }).catch(() => {}) // it has gone on
  })
  window.on('info', line => {
    if (line === NOTICE) seen('aftermath')
  })
}

function isSamePage(one: string, other: string): boolean {
  const [{ origin, pathname }, seen] = [new URL(one), new URL(other)]
  return origin === seen.origin && pathname === seen.pathname.replace(/(.)\/$/, '$1')
}
