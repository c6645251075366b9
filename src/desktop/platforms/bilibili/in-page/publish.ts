import { only, textOf } from '../../engine/in-page/elements.ts'
import { clickOnly } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { publishButtons } from './fields.ts'

// The one click that publishes, and the notice that comes of it.

const SUCCESS = ['稿件投递成功', '恭喜你上传第一个稿件，成为UP主~']
const notices = () =>
  seen('.video-complete .step-des, .video-complete .new-up-complete .congrats-text').filter(notice =>
    SUCCESS.includes(textOf(notice)),
  )

/** The delivery whose post this document has sent, and what was said of earlier ones before. */
let sent: { id: string; earlier: HTMLElement[] } | undefined

export function clickPublish(video: FileReceipt): void {
  assertVideo(video, 'B站窗口的视频已被替换，未执行投稿')
  const earlier = notices()
  clickOnly(publishButtons(), 'B站投稿页面已变化，未执行投稿，请检查后继续')
  sent = { id: video.id, earlier }
}

export function publishedId(): string {
  const notice = only(notices())
  return sent && notice && !sent.earlier.includes(notice) ? sent.id : ''
}
