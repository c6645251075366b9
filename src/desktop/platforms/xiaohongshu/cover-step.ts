/*
 * Puts the chosen picture on a note through the page's cover editor and waits until the page shows
 * it. applyCover runs the steps in order: open the editor, get to its file field, hand over the
 * file, press done, wait for the new preview. Each step looks at the page again instead of relying
 * on an earlier look, and answers undefined or a sentence for the user. The confirmed preview goes
 * to coverSaved, and isCoverTaken compares the page with what savedPreview answers.
 */
import { statSync } from 'node:fs'
import { coverSaved, savedPreview } from '../engine/cover-check.ts'
import { chosenCover, shapeOf } from '../engine/draft-covers.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import type { CoverControl } from './in-page/cover.ts'
import { call, probe } from './page-calls.ts'
import type { NotePageState } from './page-state.ts'

const EVERY = 350
const requestedCover = (run: PublishRun) => chosenCover(run.delivery.draft, shapeOf(run.work()))
/**
 * An element without a background image computes to 'none'; '' is what findCover gives when it
 * can't find the shown cover.
 */
const hasPicture = ({ cover }: NotePageState) => !['', 'none'].includes(cover.preview)

/**
 * Without a requested cover there is nothing to do, which counts as taken. A matching preview
 * behind an open editor doesn't.
 */
export function isCoverTaken(run: PublishRun, state: NotePageState): boolean {
  const coverId = requestedCover(run)
  const isSame = savedPreview(run, coverId) === state.cover.preview
  return !coverId || (isSame && !state.cover.editor && hasPicture(state))
}

export async function applyCover(run: PublishRun, page: PublishPage): Promise<string[]> {
  // Has to be read before the editor is touched: the last wait compares the preview with this one.
  const before = await probe(run)
  if (isCoverTaken(run, before)) return []
  const coverId = requestedCover(run)
  const file = run.coverFile(coverId)
  // Tested ahead of the editor, so that a missing file leaves the page as it was.
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return ['封面图片不存在，请重新选择']
  const failure = before.cover.editor ? undefined : await openEditor(run, page, before)
  // Here undefined means success, so ?? goes on to the next step and stops at the first sentence.
  const issue = failure ?? (await findInput(run, page)) ?? (await saveCover(run, page, file))
  if (issue) return [issue]
  const changed = await until(run, 45_000, state => !state.cover.editor && hasPicture(state) && isOther(state, before))
  if (!changed) return ['小红书尚未确认封面，请重试']
  coverSaved(run, page, coverId, changed.cover.preview)
  return []
}

const isOther = ({ cover }: NotePageState, before: NotePageState) => cover.preview !== before.cover.preview

const until = (run: PublishRun, limit: number, holds: (state: NotePageState) => boolean) =>
  waitFor(run, { every: EVERY, limit }, async () => {
    const state = await probe(run)
    return holds(state) && state
  })

/** The page may draw its controls anew at any time: then they are there a moment later. */
const press = (run: PublishRun, page: PublishPage, control: CoverControl, limit = 3000) =>
  waitFor(run, { every: EVERY, limit }, () => call(page, 'clickCoverControl', control))

async function openEditor(run: PublishRun, page: PublishPage, { cover }: NotePageState): Promise<string | undefined> {
  if (cover.pickerCount !== 1) return '未找到小红书封面编辑入口'
  if (!cover.pickerVisible) {
    const point = await call(page, 'coverPoint')
    if (!point) return '小红书封面编辑入口尚未显示，请查看发布画面'
    await page.point('move', point.x, point.y)
    await pause(run, 200)
  }
  if (!(await press(run, page, 'picker'))) return '小红书封面编辑入口尚未就绪，请查看发布画面'
  return (await until(run, 15_000, state => state.cover.editor)) ? undefined : '小红书封面编辑器未能打开'
}

/** The editor has a place for a picture only where the user chose to upload one, and none while it holds another. */
async function findInput(run: PublishRun, page: PublishPage): Promise<string | undefined> {
  const hasInput = ({ cover }: NotePageState) => cover.fileCount === 1
  const { cover } = await probe(run)
  if (cover.fileCount) return
  // The tab may lead to an empty field, which ends the search, or to a picture already held, which
  // has to be cleared below.
  if (!cover.clearCount && cover.tabCount === 1) {
    if (!(await press(run, page, 'upload-tab'))) return '小红书上传封面入口尚未就绪'
    const opened = await until(run, 10_000, state => hasInput(state) || state.cover.clearCount === 1)
    if (!opened) return '小红书上传封面控件未能打开'
    if (hasInput(opened)) return
  }
  // The answer isn't looked at: what counts is whether the field comes back.
  await press(run, page, 'clear')
  return (await until(run, 10_000, hasInput)) ? undefined : '小红书封面上传控件未能恢复'
}

async function saveCover(run: PublishRun, page: PublishPage, file: string): Promise<string | undefined> {
  // Taken before the file is set, or the picture already drawn would pass for the new one.
  const { rendered } = (await probe(run)).cover
  await page.setFile('[data-kesto-xhs-cover-file]', file)
  const isShown = ({ cover }: NotePageState) => cover.ready && !!cover.rendered && cover.rendered !== rendered
  if (!(await until(run, 45_000, isShown))) return '小红书封面尚未完成上传，请重试'
  return (await press(run, page, 'done', 15_000)) ? undefined : '小红书封面仍在处理，尚未完成保存，请稍后继续'
}
