import { coverSaved, savedPreview } from '../engine/cover-check.ts'
import { chosenCover, coverOrFirstPicture, shapeOf } from '../engine/draft-covers.ts'
import { givePicture } from '../engine/files.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { call, probe } from './page-calls.ts'
import type { KuaishouPageState } from './page-state.ts'

/** The user's own, or the picture of the work that stands for one where the platform makes none. */
function wantedCover(run: PublishRun): string {
  const { draft, derivedCoverIds } = run.delivery
  const shape = shapeOf(run.work())
  return chosenCover(draft, shape) || derivedCoverIds?.[shape] || ''
}

export function coverIssues(run: PublishRun, { cover, coverDialog }: KuaishouPageState): string[] {
  const coverId = wantedCover(run)
  if (!coverId) return []
  const saved = savedPreview(run, coverId)
  return saved && saved === cover.preview && !coverDialog ? [] : ['封面未能确认，请在快手窗口保存封面后继续']
}

const OPENING = { every: 350, limit: 14_000 }

export async function applyCover(run: PublishRun, page: PublishPage): Promise<string[]> {
  if (!wantedCover(run) && (await waitFor(run, OPENING, async () => (await probe(run)).cover.preview))) return []
  const coverId = await coverOrFirstPicture(run, shapeOf(run.work()), wantedCover(run))
  const state = await probe(run)
  if (!coverIssues(run, state).length) return []
  const file = run.coverFile(coverId)
  if (!state.coverDialog && state.cover.pickers === 1) await call(page, 'clickCoverControl', 'picker')
  const dialog = await waitFor(run, OPENING, async () => (await probe(run)).coverDialog)
  if (dialog?.tabs === 1 && !dialog.inputs) await call(page, 'clickCoverControl', 'upload-tab')
  const hasField = await waitFor(run, OPENING, async () => (await probe(run)).coverDialog?.inputs === 1)
  if (!hasField) return ['封面上传控件未能唯一识别，请在快手窗口选择并保存封面']
  await givePicture(run, page, '[data-kesto-ks-cover-input]', file)
  const preview = await saveCover(run, page, state.cover.preview)
  if (!preview) return ['封面尚未完成保存，请在快手窗口确认后继续']
  coverSaved(run, page, coverId, preview)
  return []
}

/** Answers the sign of the picture that the form shows afterwards. */
async function saveCover(run: PublishRun, page: PublishPage, before: string): Promise<string | undefined> {
  let ready = 0
  const end = await waitFor(run, { every: 350, limit: 45_000 }, async () => {
    const { cover, coverDialog, verificationRequired, remoteError } = await probe(run)
    if (verificationRequired || remoteError) return { preview: '' }
    if (!coverDialog && cover.preview && cover.preview !== before) return cover
    ready = coverDialog?.confirm ? ready + 1 : 0
    // Not at the first sight of it: the dialog may still be taking the picture.
    if (ready === 3) await call(page, 'clickCoverControl', 'confirm')
  })
  return end?.preview
}
