import { clickOnly } from '../../engine/in-page/marks.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { publishButtons } from './fields.ts'
import { pageProbe } from './probe.ts'
import { watchPublish } from './publish-watch.ts'

/** The form as it was looked at last. */
export interface Wanted {
  video: FileReceipt
  title: string
  description: string
  /** Empty without one of ours: the page may still be making its own. */
  cover: string
}

/** The one click that publishes. */
export function clickPublish({ video, title, description, cover }: Wanted): void {
  const changed = '视频号发布页面已变化，请重新检查后发布'
  assertVideo(video, changed)
  const state = pageProbe()
  const hasText = state.title === title && state.description === description
  const isSame = hasText && state.uploaded && (!cover || cover === state.cover.preview)
  if (!isSame || !state.publishReady || state.verificationRequired || state.remoteError) throw new Error(changed)
  watchPublish(video.id)
  clickOnly(publishButtons(), '视频号操作控件未能唯一识别')
}
