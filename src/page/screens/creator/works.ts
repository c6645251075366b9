/*
 * Saves the talking video and the final video of a creation as works, exports the former and opens
 * saved works. Both saves end in commitWorkRecord, which stops if the account changes meanwhile.
 * The final one first leaves a note named saving in the stored draft, and finishWork removes it on
 * success and on failure. A note that finishSaves still finds, with no save of it running,
 * therefore belongs to one that was broken off.
 */
import { html, type TemplateResult } from 'lit-html'
import { persistSavedWork } from '../../../shared/creation/saved-work.ts'
import { render } from '../../frame/render.ts'
import { visibleCompletedWorks } from '../../frame/works.ts'
import { refresh } from '../../frame/workspace.ts'
import { currentAccount, sameUser } from '../../host/account.ts'
import { kesto } from '../../host/adapter.ts'
import { host } from '../../host/bridge.ts'
import { readPublishing } from '../../host/publishing.ts'
import { type IconName, icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { Work } from '../../state/types.ts'
import { chosen, draft, save } from './draft.ts'
import { operation } from './making/operation.ts'
import { vocaretCreations } from './making/records.ts'
import { snapshot } from './making/snapshot.ts'
import { finalRecord, formatOf, mainWorkRecord } from './making/work-records.ts'
import { session, take } from './session.ts'
import { creator, isShown, liveTasks, messageOf, owner, projectOf, redrawBackground } from './state.ts'

const { state } = vocaretLocal

/** Puts a work into the list and waits until the back end shows it there with its file. */
async function commitWorkRecord(record: Work): Promise<Work> {
  // Taken before the first wait, so the later checks compare with the account that began the save.
  const stillSame = sameUser()
  const saved = await persistSavedWork({
    state,
    record,
    persist: () => vocaretLocal.persist(),
    project: readPublishing,
    assertCurrent() {
      if (!stillSame()) throw new Error('账号已变化，请在原账号查看这条作品')
    },
  })
  return saved.record
}

function tellJob(id: string, stage: string): void {
  const job = state.jobs.find(job => job.id === id)
  if (job) Object.assign(job, { status: 'success', stage, workId: id })
}

export async function saveMainWork(): Promise<void> {
  const { main, speechTaskId } = session()
  if (!main?.outputId) return
  const made = formatOf(liveTasks().find(({ id }) => id === main.id))
  const about = { ...owner(), speechId: speechTaskId, poster: chosen().a?.poster ?? '', made }
  const choices = snapshot()
  session().mainActionError = ''
  await operation({
    busy: 'saving-main',
    // async turns an exception from mainWorkRecord into a rejection, like one from the save
    // itself.
    call: async () => commitWorkRecord(mainWorkRecord(main, choices, about)),
    keep(work) {
      tellJob(work.id, '口播视频已保存')
      status('口播视频已保存到我的作品', 'done')
    },
    otherwise: '口播视频保存未完成，请重试',
    failed: (message, own) => (own.mainActionError = message),
  })
}

async function exportMain(): Promise<void> {
  // Kept across the wait, so a failure lands in the session that asked for the export even if
  // another is open by then.
  const own = session()
  if (!own.main?.outputId) return
  own.mainActionError = ''
  try {
    await host.exportMedia(own.main.outputId)
  } catch (error) {
    own.mainActionError = messageOf(error, '口播视频导出未完成，请重试')
  }
  render()
}

/** Makes the final version, with its subtitles in the picture, and puts it into the works. */
async function finishWork(creationId: string): Promise<Work> {
  const choices = state.creatorDrafts[creationId]!
  // The draft must hold a saving note here: saveFinalWork writes it just before, and finishSaves
  // skips drafts without one.
  const { planId, snapshot } = choices.saving!
  const of = { projectId: projectOf(creationId), creationId }
  const stillSame = sameUser()
  try {
    const video = await host.finalizePackaging({ ...of, planId })
    // Checked before the draft and the session are touched.
    if (!stillSame()) throw new Error('账号已变化，成片仍已保留，请在原账号继续保存')
    choices.planId = video.id // a second try goes on from here
    // A creation resumed by finishSaves may have no session.
    if (creator.sessions.has(creationId)) take.render(creationId, video, snapshot)
    // The await matters: without it finally would delete the note while the record is still being
    // committed.
    return await commitWorkRecord(finalRecord(video, snapshot, of))
  } finally {
    delete choices.saving
  }
}

async function saveFinalWork(): Promise<void> {
  const { final, planTaskId: planId } = session()
  if (!final) return
  const { creationId } = owner()
  const own = session()
  const saved = await operation({
    busy: 'final',
    async call() {
      const title = vocaretCreations.title(draft()) // the user may have named it since it was composed
      draft().saving = { user: currentAccount().user?.id, planId, snapshot: { ...final.snapshot!, title } }
      // Stored before the work begins, so that finishSaves finds the note if the application ends
      // midway.
      save(creationId)
      return finishWork(creationId)
    },
    failed(message) {
      own.error = message
      status(message)
    },
  })
  // own.final is read now and not taken from above, since finishWork may have handed a new video
  // to take.render.
  if (saved && isShown(creationId)) await showSavedWork(own.final!.id)
}

/**
 * Creations being resumed, so that overlapping calls of finishSaves don't take the same one twice.
 */
const finishing = new Set<string>()

/** Goes on with saves that the end of the application broke off. */
export async function finishSaves(): Promise<void> {
  const user = currentAccount().user?.id
  for (const [id, { saving }] of Object.entries(state.creatorDrafts)) {
    const isOpen = finishing.has(id) || !!creator.sessions.get(id)?.busy
    // Notes of another account stay for a call made under that account. A busy session may be
    // running this very save.
    if (!saving || saving.user !== user || isOpen) continue
    finishing.add(id)
    // A failure becomes a status here, so the loop goes on to the next creation.
    await finishWork(id).then(
      ({ title }) => status(`“${title}”已保存到我的作品`, 'done'),
      error => status(messageOf(error, '成片保存未完成，请重试')),
    )
    finishing.delete(id)
    // finishWork removed the note only in memory; this stores the draft without it.
    save(id)
    redrawBackground()
  }
}

/** Opens a work where it can be played and published. */
export async function showSavedWork(id: string): Promise<void> {
  const work = state.works.find(work => work.id === id)
  if (!work) throw new Error('这条成片尚未保存到我的作品，请先打开成片预览保存')
  // A pending work has its commit finished before it is opened.
  if (work.saveState === 'pending') await commitWorkRecord(work)
  const choose = () =>
    Object.assign(shell, { outputPreview: id, selectedWorkIds: new Set([id]), workSelectionIsOwn: false })
  Object.assign(choose(), { projectId: work.projectId, workSelectionProject: work.projectId, route: 'tasks' })
  await refresh()
  // A list without the work is an error only with a live host; the trash then tells a deleted work
  // from one not yet listed.
  if (!host.live || visibleCompletedWorks().some(listed => listed.id === id)) {
    choose() // a drawing in between knew nothing of it
    return render()
  }
  const thrown = await kesto.libraryTrash(work.projectId)
  throw new Error(
    thrown.some(({ item_id }) => item_id === id)
      ? '作品已删除，请先从回收站恢复'
      : '作品已保留，列表同步尚未完成，请重新打开我的作品',
  )
}

async function openWork(id: string | undefined): Promise<void> {
  const own = session()
  try {
    await showSavedWork(id ?? '')
  } catch (error) {
    own.error = own.mainActionError = messageOf(error)
    render()
  }
}

/** What can be done with the talking video as it is. */
export function mainDeliveryActions(): TemplateResult | undefined {
  const { main, busy } = session()
  if (!host.live || !main?.outputId) return undefined
  // The outputId has to match too: a video made again under the same id counts as not saved.
  const saved = state.works.some(
    ({ id, outputId, saveState }) => id === main.id && outputId === main.outputId && saveState !== 'pending',
  )
  const saving = busy === 'saving-main'
  const button = (action: string, picture: IconName, label: string) =>
    html`<button type="button" class="plain" data-creator=${action} ?disabled=${!!busy}>${icon(picture)}${label}</button>`
  return html`<div class="line" role="group" aria-label="口播视频操作">${button('export-main', 'download', '导出口播视频')}${
    saved
      ? button('main-work', 'check', '已保存到我的作品')
      : button('save-main', 'bookmark', saving ? '正在保存' : '保存到我的作品')
  }</div>`
}

export const workActions = {
  'export-main': exportMain,
  'save-main': saveMainWork,
  'save-work': saveFinalWork,
  works: () => openWork(session().final?.id),
  'main-work': () => openWork(session().main?.id),
}
