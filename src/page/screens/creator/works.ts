import { html, nothing } from 'lit-html'
import { persistSavedWork } from '../../../shared/saved-work.ts'
import { sameUser } from '../../host/account.ts'
import { host } from '../../host/bridge.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { render } from '../../shell/render.ts'
import { visibleCompletedWorks } from '../../shell/works.ts'
import { refresh } from '../../shell/workspace.ts'
import { shell } from '../../state/shell-state.ts'
import { serialize, vocaretLocal } from '../../state/store.ts'
import type { Work } from '../../state/types.ts'
import { chosen } from './draft.ts'
import { operation } from './operation.ts'
import { session, take } from './session.ts'
import { snapshot } from './snapshot.ts'
import { creator, isSaved, isShown, liveTasks, messageOf, projectOf } from './state.ts'
import { formatOf, mainWorkRecord } from './work-records.ts'

const { state } = vocaretLocal

/** Puts a work into the list and waits until the back end shows it there with its file. */
async function commitWorkRecord(record: Work): Promise<Work> {
  const stillSame = sameUser()
  const saved = await persistSavedWork({
    state,
    record,
    persist: () => host.saveState(serialize(state)),
    project: host.publishingSnapshot,
    assertCurrent() {
      if (!stillSame()) throw new Error('账号已变化，请在原账号查看这条作品')
    },
  })
  return saved.record
}

const owner = () => ({ creationId: creator.creationId, projectId: projectOf(creator.creationId) })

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
    call: async () => commitWorkRecord(mainWorkRecord(main, choices, about)),
    keep(work) {
      tellJob(work.id, '口播视频已保存')
      status('口播视频已保存到我的作品')
    },
    otherwise: '口播视频保存未完成，请重试',
    failed: (message, own) => (own.mainActionError = message),
  })
}

async function exportMain(): Promise<void> {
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
async function saveFinalWork(): Promise<void> {
  const { final, planTaskId: planId } = session()
  if (!final) return
  const stillSame = sameUser()
  const { creationId, projectId } = owner()
  const own = session()
  const saved = await operation({
    busy: 'final',
    async call() {
      const video = await host.finalizePackaging({ projectId, creationId, planId })
      if (!stillSame()) throw new Error('账号已变化，成片仍已保留，请在原账号继续保存')
      take.render(creationId, video, final.snapshot!) // a second try goes on from here
      return commitWorkRecord(own.final!)
    },
    failed(message) {
      own.error = message
      status(message)
    },
  })
  if (saved && isShown(creationId)) await showSavedWork(own.final!.id)
}

/** Opens a work where it can be played and published. */
export async function showSavedWork(id: string): Promise<void> {
  const work = state.works.find(work => work.id === id)
  if (!work) throw new Error('这条成片尚未保存到我的作品，请先打开成片预览保存')
  if (work.saveState === 'pending') await commitWorkRecord(work)
  Object.assign(shell, {
    projectId: work.projectId,
    outputPreview: id,
    selectedWorkIds: new Set([id]),
    workSelectionProject: work.projectId,
    route: 'tasks',
  })
  await refresh()
  if (host.live && !visibleCompletedWorks().some(listed => listed.id === id))
    throw new Error('作品已保留，列表同步尚未完成，请重新打开我的作品')
}

async function openWork(): Promise<void> {
  const own = session()
  const id = own.final && isSaved(own.final.id) ? own.final.id : own.main?.id
  try {
    await showSavedWork(id ?? '')
  } catch (error) {
    own.error = own.mainActionError = messageOf(error)
    render()
  }
}

/** Under the talking video: what can be done with it as it is. */
export function mainDeliveryActions() {
  const { main, busy, mainActionError } = session()
  if (!host.live || !main?.outputId) return nothing
  const saved = state.works.some(
    ({ id, outputId, saveState }) => id === main.id && outputId === main.outputId && saveState !== 'pending',
  )
  const [action, label, picture] =
    busy === 'saving-main'
      ? (['save-main', '正在保存', 'bookmark'] as const)
      : saved
        ? (['works', '已保存到我的作品', 'check'] as const)
        : (['save-main', '保存到我的作品', 'bookmark'] as const)
  return html`<div class="line deliver" role="group" aria-label="口播视频操作">
    <button type="button" class="plain" data-creator="export-main" ?disabled=${!!busy}>${icon('download')}导出口播视频</button>
    <button type="button" class="plain" data-creator=${action} ?disabled=${!!busy}>${icon(picture)}${label}</button>
    ${mainActionError ? html`<p class="error" role="alert">${mainActionError}</p>` : nothing}
  </div>`
}

export const workActions = {
  'export-main': exportMain,
  'save-main': saveMainWork,
  'save-work': saveFinalWork,
  works: openWork,
}
