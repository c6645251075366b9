import { scopes } from '../../engine/in-page/file-input.ts'
import { successNotices } from './notices.ts'

// Sees what comes of the click that publishes. After a post the page leads on to the list, and its notice goes with it:
// what was seen is kept where the window finds it again.

const PUBLISHED = '__kestoPublished'
const EVERY = 250
const PATIENCE = 650_000

export const publishedId = (): string => sessionStorage.getItem(PUBLISHED) ?? ''

/** A notice that stood there before, hidden or not, is about an earlier post. */
export function watchPublish(id: string): void {
  sessionStorage.removeItem(PUBLISHED)
  const earlier = new Set(successNotices({ hidden: true }))
  const look = () => {
    if (!successNotices().some(notice => !earlier.has(notice))) return
    sessionStorage.setItem(PUBLISHED, id)
    stop()
  }
  const observer = new MutationObserver(look)
  const attributeFilter = ['class', 'style', 'hidden']
  for (const scope of scopes())
    observer.observe(scope, { childList: true, subtree: true, characterData: true, attributeFilter })
  const timer = setInterval(look, EVERY)
  const stop = () => {
    observer.disconnect()
    clearInterval(timer)
  }
  setTimeout(stop, PATIENCE)
}
