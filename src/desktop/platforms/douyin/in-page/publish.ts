import { clickOnly } from '../../engine/in-page/marks.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { publishButtons } from './fields.ts'
import { showsAftermath, showsSuccess } from './notices.ts'

// The one click that publishes, and the watch that sees what comes of it.

interface PublishWatch {
  id: string
  success: boolean
  observer: MutationObserver
}

declare global {
  var __kestoPublishWatch: PublishWatch | undefined
}

/** A notice of success that stood there before proves nothing: then only the way on to the list of works does. */
export function watchPagePublish(id: string): void {
  globalThis.__kestoPublishWatch?.observer.disconnect()
  const noticed = showsSuccess()
  const observer = new MutationObserver(() => {
    if (!showsAftermath() && (noticed || !showsSuccess())) return
    watch.success = true
    observer.disconnect()
  })
  const watch: PublishWatch = { id, success: false, observer }
  globalThis.__kestoPublishWatch = watch
  observer.observe(document.body, { childList: true, characterData: true, subtree: true })
}

export function clickPublish(video: FileReceipt): void {
  assertVideo(video, '抖音窗口的视频已被替换，未执行发布')
  watchPagePublish(video.id)
  clickOnly(publishButtons(), '发布按钮已变化')
}

export const publishedId = (): string => {
  const watch = globalThis.__kestoPublishWatch
  return watch?.success ? watch.id : ''
}
