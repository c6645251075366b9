import { normalized } from '../../engine/in-page/elements.ts'
import { clickOnly } from '../../engine/in-page/marks.ts'
import { publishWatch } from '../../engine/in-page/publish-watch.ts'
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

const { begin, publishedId } = publishWatch('__kestoKuaishouPublishWatch')

export { publishedId }

export function clickPublish(video: FileReceipt): void {
  assertVideo(video, '快手窗口的视频上传凭证已变化，未执行发布')
  const earlier = new Set(successes()) // they tell of an earlier post
  begin(video.id, () => successes().some(notice => !earlier.has(notice)))
  clickOnly(publishButtons(), '快手发布按钮已变化')
}
