/*
 * Gives the chosen landscape cover to the page's cover editor and waits until the page shows it as
 * saved. applyCover opens the editor if need be, hands over the file, then polls the page and
 * clicks whichever control is due. An empty list means the cover is settled, and a text in it says
 * why it isn't.
 */
import { coverSaved, savedPreview } from '../engine/cover-check.ts'
import { chosenCover } from '../engine/draft-covers.ts'
import { givePicture } from '../engine/files.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { call, probe } from './page-calls.ts'
import type { ArchivePageState } from './page-state.ts'

const UNSAVED = 'B站主封面尚未确认，请保存封面后继续'
const requestedCover = (run: PublishRun) => chosenCover(run.delivery.draft, 'landscape')

/**
 * A draft without a cover has nothing to wait for. Otherwise the page's preview must equal the one
 * noted for this cover, with the editor closed.
 */
function isCoverTaken(run: PublishRun, { cover }: ArchivePageState): boolean {
  const coverId = requestedCover(run)
  const saved = savedPreview(run, coverId)
  return !coverId || (!!saved && saved === cover.preview && !cover.editor)
}

export const coverIssues = (run: PublishRun, state: ArchivePageState): string[] =>
  isCoverTaken(run, state) ? [] : [UNSAVED]

export async function applyCover(run: PublishRun, page: PublishPage): Promise<string[]> {
  const before = await probe(run)
  if (isCoverTaken(run, before)) return []
  const coverId = requestedCover(run)
  const click = (control: string) => call(page, 'clickMarked', control)
  if (!before.cover.editor && !(await click('cover-picker'))) return ['B站封面入口未能唯一识别']
  const opened = await waitFor(run, { every: 250, limit: 10_000 }, async () => (await probe(run)).cover.fileCount === 1)
  if (!opened) return ['B站封面上传控件未能唯一识别']
  await givePicture(run, page, '[data-kesto-bili=cover-file]', run.coverFile(coverId))

  // Counts polls in a row in which the picture could be saved. The third one, 250 ms apart, clicks
  // save; another state starts the count again.
  let steady = 0
  let saved = false
  const preview = await waitFor(run, { every: 250, limit: 60_000 }, async () => {
    const { cover } = await probe(run)
    const { editor, asks, loaded, together, canSave } = cover
    // The preview from before the upload doesn't count, as it would pass the old picture off as
    // the new one.
    if (saved && !editor && !asks && cover.preview && cover.preview !== before.cover.preview) return cover.preview
    if (asks) {
      // The picture is meant for both shapes; the editor then wants to be saved again.
      await click('cover-answer')
      saved = false
    } else if (loaded && !together) await click('cover-link')
    else if (loaded && canSave && !saved) {
      steady++
      if (steady >= 3) saved = await click('cover-save')
      return
    }
    steady = 0
  })
  if (!preview) return ['B站封面保存尚未确认，请检查后继续']
  coverSaved(run, page, coverId, preview)
  return []
}
