import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import { scopes } from '../../engine/in-page/file-input.ts'
import { clickOnly } from '../../engine/in-page/marks.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { showsText } from '../draft.ts'
import { publishButtons } from './fields.ts'
import { successNotices } from './notices.ts'
import { pageProbe } from './probe.ts'

// The one click that publishes, and the watch that sees what comes of it. After a post the page leads on to the list, and
// its notice goes with it: what was seen is kept where the window finds it again.

const PUBLISHED = '__kestoPublished'
const EVERY = 250
const PATIENCE = 650_000

export const publishedId = (): string => sessionStorage.getItem(PUBLISHED) ?? ''

/** A notice that stood there before, hidden or not, is about an earlier post. */
function watchPublish(id: string): void {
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

export interface Wanted {
  video: FileReceipt
  draft: DraftContent
  /** The cover as the form has shown it since it was set; empty without one of ours. */
  cover: string
}

export function clickPublish({ video, draft, cover }: Wanted): void {
  const changed = '视频号发布页面已变化，请重新检查后发布'
  assertVideo(video, changed)
  const state = pageProbe()
  const isSame = showsText(state, draft) && state.uploaded && (!cover || cover === state.cover.preview)
  if (!isSame || !state.publishReady || state.verificationRequired || state.remoteError) throw new Error(changed)
  watchPublish(video.id)
  clickOnly(publishButtons(), '视频号操作控件未能唯一识别')
}
