import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import { clickOnly } from '../../engine/in-page/marks.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'
import { showsText } from '../draft.ts'
import { publishButtons } from './fields.ts'
import { pageProbe } from './probe.ts'
import { watchPublish } from './publish-watch.ts'

export interface Wanted {
  video: FileReceipt
  draft: DraftContent
  /** The cover as the form has shown it since it was set; empty without one of ours. */
  cover: string
}

/** The one click that publishes. */
export function clickPublish({ video, draft, cover }: Wanted): void {
  const changed = '视频号发布页面已变化，请重新检查后发布'
  assertVideo(video, changed)
  const state = pageProbe()
  const isSame = showsText(state, draft) && state.uploaded && (!cover || cover === state.cover.preview)
  if (!isSame || !state.publishReady || state.verificationRequired || state.remoteError) throw new Error(changed)
  watchPublish(video.id)
  clickOnly(publishButtons(), '视频号操作控件未能唯一识别')
}
