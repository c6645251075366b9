import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { coverSaved, savedPreview } from '../engine/cover-check.ts'
import { chosenCover } from '../engine/draft-covers.ts'
import { givePicture } from '../engine/files.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { tell } from '../engine/user-words.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import type { CoverLayer } from './in-page/covers.ts'
import { call, probe } from './page-calls.ts'
import type { ChannelsPageState } from './page-state.ts'

const EVERY = 350
const LIMIT = 120_000
const SAVE = 80 * EVERY

const coverOf = ({ draft }: Delivery) => chosenCover(draft, 'portrait')

/** The cover as it was saved in this window; empty when there is none of ours. */
export const savedCover = (run: PublishRun): string => savedPreview(run, coverOf(run.delivery))

export const coverIssues = (run: PublishRun, { cover }: ChannelsPageState): string[] =>
  !coverOf(run.delivery) || (savedCover(run) && savedCover(run) === cover.preview)
    ? []
    : ['视频号封面保存尚未确认，请检查后继续']

export async function setCover(run: PublishRun, page: PublishPage): Promise<string[]> {
  const coverId = coverOf(run.delivery)
  if (!coverId || !coverIssues(run, await probe(run)).length) return []
  const before = await openEditor(run, page)
  if (!before) return ['视频已上传，等待视频号准备封面超时，请稍后继续；尚未发送发布请求']
  tell(run, '视频上传完成，正在设置发布封面')
  await givePicture(run, page, '[data-kesto-cover]', run.coverFile(coverId))
  // Whoever confirms twice saves twice, and the second picture comes when nobody waits for it any more.
  const confirmed = new Set<CoverLayer>()
  const preview = await waitFor(run, { every: EVERY, limit: SAVE }, async () => {
    const { cover } = await probe(run)
    const top = cover.crop ? 'crop' : cover.editor && cover.given ? 'editor' : undefined
    if (top && !confirmed.has(top) && (await call(page, 'confirmCover', top))) confirmed.add(top)
    return !cover.crop && !cover.editor && cover.preview !== before.preview && cover.preview
  })
  if (!preview) return ['视频号封面保存尚未确认，请检查后继续']
  coverSaved(run, page, coverId, preview)
  return []
}

/** Answers how the cover looked before, once its editor waits for a picture. */
async function openEditor(run: PublishRun, page: PublishPage) {
  let before: ChannelsPageState['cover'] | undefined
  return waitFor(run, { every: EVERY, limit: LIMIT }, async () => {
    const { cover } = await probe(run)
    if (cover.editor && cover.inputCount === 1) return before ?? cover
    tell(run, before ? '视频已上传，正在等待封面编辑器准备完成' : '视频已上传，正在等待视频号准备封面')
    if (!cover.pickerReady || !cover.preview) return
    before = cover
    // The page shows the way in only under the pointer.
    const { x, y } = await call(page, 'coverPickerPoint')
    await page.point('move', x, y)
    await pause(run, 150)
    await page.point('click', x, y)
  })
}
