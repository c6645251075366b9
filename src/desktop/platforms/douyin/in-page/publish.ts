import { clickOnly } from '../../engine/in-page/marks.ts'
import { publishWatch } from '../../engine/in-page/publish-watch.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { publishButtons } from './fields.ts'
import { showsAftermath, showsSuccess } from './notices.ts'

// The one click that publishes, and the watch that sees what comes of it.

const { begin, publishedId } = publishWatch('__kestoPublishWatch')

export { publishedId }

export function clickPublish(video: FileReceipt): void {
  assertVideo(video, '抖音窗口的视频已被替换，未执行发布')
  // A notice of success that stood there before proves nothing: then only the way on to the list of works does.
  const noticed = showsSuccess()
  begin(video.id, () => showsAftermath() || (!noticed && showsSuccess()))
  clickOnly(publishButtons(), '发布按钮已变化')
}
