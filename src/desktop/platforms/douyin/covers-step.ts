import { basename } from 'node:path'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { requestedCovers } from '../engine/draft-covers.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { call, probe } from './page-calls.ts'
import type { CoverKind, DouyinPageState } from './page-state.ts'

// The page says nothing of a cover but the picture that it shows. A cover counts as taken when that picture changed
// after our file was given, and as still taken while it stays.

interface CoverUpload {
  session: string
  filename: string
  before: string
}
interface CoverCheck {
  session: string
  filename: string
  preview: string
}
type PerKind<Record> = { [kind in CoverKind]?: Record }

const labels: Record<CoverKind, string> = { portrait: '竖版', landscape: '横版' }
const EVERY = 350

const uploadsOf = (delivery: Delivery) => (delivery.coverUploads ?? {}) as PerKind<CoverUpload>
const checksOf = (delivery: Delivery) => (delivery.coverChecks ?? {}) as PerKind<CoverCheck>
const isOpen = (state: DouyinPageState) => state.coverDialog || state.coverPrompt

function wantedKinds({ draft }: Delivery): CoverKind[] {
  const covers = requestedCovers(draft)
  return (['portrait', 'landscape'] as const).filter(kind => covers[kind])
}

function isChecked(run: PublishRun, kind: CoverKind, state: DouyinPageState): boolean {
  const check = checksOf(run.delivery)[kind]
  const { preview } = state.covers[kind]
  return !!preview && check?.preview === preview && check.session === run.page?.id
}

/** The covers that the page doesn't show as they were saved. */
export const coverIssues = (run: PublishRun, state: DouyinPageState): string[] =>
  wantedKinds(run.delivery)
    .filter(kind => isOpen(state) || !isChecked(run, kind, state))
    .map(kind => `${labels[kind]}封面未能确认，请在抖音窗口选择并保存封面`)

/** A cover that the page saved later than anybody waited for is saved all the same. */
function recoverCoverChecks(run: PublishRun, state: DouyinPageState): void {
  if (isOpen(state)) return
  const session = run.page!.id
  const uploads = uploadsOf(run.delivery)
  const saved = wantedKinds(run.delivery).flatMap(kind => {
    const { preview } = state.covers[kind]
    const upload = uploads[kind]
    if (upload?.session !== session || !preview || preview === upload.before || isChecked(run, kind, state)) return []
    return [[kind, { session, filename: upload.filename, preview }] as const]
  })
  if (saved.length) run.update({ coverChecks: { ...checksOf(run.delivery), ...Object.fromEntries(saved) } })
}

/** Closes the one question that the page asks by itself: whether there should be a landscape cover as well. */
async function dismissCoverPrompt(page: PublishPage, state: DouyinPageState): Promise<boolean> {
  if (!state.coverPrompt) return false
  if (!state.coverPromptSkip || state.verificationRequired) throw new Error('请在抖音窗口检查封面提示后继续')
  await call(page, 'clickCoverControl', 'prompt-skip')
  return true
}

export async function applyCovers(run: PublishRun, page: PublishPage): Promise<string[]> {
  let state = await probe(run)
  if (await dismissCoverPrompt(page, state)) {
    await waitFor(run, { every: EVERY, limit: 15_000 }, async () => !isOpen((state = await probe(run))))
  }
  recoverCoverChecks(run, state)
  const wanted = wantedKinds(run.delivery)
  for (const kind of wanted) {
    state = await probe(run)
    const otherEditor = state.coverDialog && state.coverDialogKind && state.coverDialogKind !== kind
    if (isChecked(run, kind, state) && !state.coverPrompt && (!state.coverDialog || otherEditor)) continue
    const issue = await uploadCover(run, page, kind, state)
    if (issue) return [issue]
  }
  if (!wanted.length || !coverIssues(run, await probe(run)).length) return []
  let clean = 0
  const settled = await waitFor(run, { every: EVERY, limit: 30 * EVERY }, async () => {
    const seen = await probe(run)
    recoverCoverChecks(run, seen)
    clean = coverIssues(run, seen).length ? 0 : clean + 1
    return clean === 2
  })
  return settled ? [] : ['封面仍在保存，请等待后继续']
}

/** Gives the page one cover and waits until it has taken it. Answers why not, if it doesn't. */
async function uploadCover(
  run: PublishRun,
  page: PublishPage,
  kind: CoverKind,
  state: DouyinPageState,
): Promise<string | undefined> {
  const label = `${labels[kind]}封面`
  const { preview: before } = state.covers[kind]
  if (state.coverDialog && state.coverDialogKind !== kind)
    return `${label}编辑器尚未就绪，请保存或关闭当前封面编辑器后继续`
  const input = await coverInput(run, page, kind, state)
  if (!input) return `${label}上传控件未能唯一识别，请在抖音窗口选择并保存封面`
  const file = run.coverFile(requestedCovers(run.delivery.draft)[kind])
  await page.setFile(input, file)
  const upload: CoverUpload = { session: page.id, filename: basename(file), before }
  run.update({ coverUploads: { ...uploadsOf(run.delivery), [kind]: upload } })
  const saved = await saveCover(run, page, kind)
  return saved ? undefined : `${label}尚未完成保存，请在抖音窗口确认后继续`
}

const EDITOR_INPUT = '[data-kesto-cover-dialog-input]'

/** Where the file goes: into the open editor, beside the cover, or into the editor that opens for it. */
async function coverInput(run: PublishRun, page: PublishPage, kind: CoverKind, state: DouyinPageState) {
  if (state.coverDialog) return state.coverDialogFileCount === 1 ? EDITOR_INPUT : undefined
  const { inputCount, pickerCount } = state.covers[kind]
  if (inputCount === 1) return `[data-kesto-cover-${kind}]`
  if (pickerCount !== 1) return
  await call(page, 'clickCoverControl', `picker-${kind}`)
  const opened = await waitFor(run, { every: EVERY, limit: 30 * EVERY }, async () => {
    const seen = await probe(run)
    const own = !seen.coverDialogKind || seen.coverDialogKind === kind
    const ready = seen.coverDialog && seen.coverDialogFileCount === 1 && own
    return (ready || isHindered(seen) || seen.coverPrompt) && { ready }
  })
  return opened?.ready ? EDITOR_INPUT : undefined
}

const isHindered = (state: DouyinPageState) => state.verificationRequired || !!state.remoteError

async function saveCover(run: PublishRun, page: PublishPage, kind: CoverKind): Promise<boolean> {
  let ready = 0
  const end = await waitFor(run, { every: EVERY, limit: 30_000 }, async () => {
    const state = await probe(run)
    if (isHindered(state)) return { saved: false }
    recoverCoverChecks(run, state)
    if (!isOpen(state) && isChecked(run, kind, state)) return { saved: true }
    await dismissCoverPrompt(page, state)
    ready = state.coverDialogConfirm && !state.coverPrompt ? ready + 1 : 0
    // Not at the first sight of it: the editor may still be taking the picture.
    if (ready === 3) await call(page, 'clickCoverControl', 'dialog-confirm')
  })
  return end?.saved === true
}
