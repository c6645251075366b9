import { normalized } from '../../engine/in-page/elements.ts'
import { clickOnly } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { publishButtons } from './form.ts'

// The one click that publishes, and the watch that sees what comes of it.

const NOTICES = '[role=alert], .ant-message-notice, .ant-notification-notice'
const EDITABLE = 'input, textarea, [contenteditable=true]'
const SUCCESS = ['内容发布成功', '作品发布成功', '发布成功']

export const notices = (): HTMLElement[] =>
  seen(`${NOTICES}, [class*=error-page]`).filter(notice => !notice.closest(EDITABLE) && !notice.querySelector(EDITABLE))

const successes = () => notices().filter(notice => SUCCESS.includes(normalized(notice)))

interface PublishWatch {
  id: string
  success: boolean
  observer: MutationObserver
}

declare global {
  var __kestoKuaishouPublishWatch: PublishWatch | undefined
}

/** A notice that stood there before the click tells of an earlier post. */
function watchPublication(id: string): void {
  globalThis.__kestoKuaishouPublishWatch?.observer.disconnect()
  const earlier = new Set(successes())
  const observer = new MutationObserver(() => {
    if (!successes().some(notice => !earlier.has(notice))) return
    watch.success = true
    observer.disconnect()
  })
  const watch: PublishWatch = { id, success: false, observer }
  globalThis.__kestoKuaishouPublishWatch = watch
  observer.observe(document.body, { childList: true, characterData: true, subtree: true })
}

export function clickPublish(video: FileReceipt): void {
  assertVideo(video, '快手窗口的视频上传凭证已变化，未执行发布')
  watchPublication(video.id)
  clickOnly(publishButtons(), '快手发布按钮已变化')
}

export const publishedId = (): string => {
  const watch = globalThis.__kestoKuaishouPublishWatch
  return watch?.success ? watch.id : ''
}
