import { UNNAMED } from '../../../../shared/creation/title.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { vocaretDesktopReady } from '../../../frame/product-start.ts'
import { newProject } from '../../../frame/projects.ts'
import { render } from '../../../frame/render.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Creation, CreatorDraft } from '../../../state/types.ts'
import { stopAudition } from '../content/audition.ts'
import { refreshTalkCapabilities, standardQualityAvailable } from '../content/quality.ts'
import { completeDraft, draft, newDraft, save } from '../draft.ts'
import { catchUp } from '../making/autopilot.ts'
import { ownerOf } from '../making/records.ts'
import { session } from '../session.ts'
import { creator, liveTasks, messageOf, recordOf } from '../state.ts'

const { state } = vocaretLocal

const isUntouched = (choices: Partial<CreatorDraft>) => {
  const { title, script, direction, writer, voice, appearanceChangedAt } = choices
  return title === UNNAMED && ![script, direction, writer, voice, appearanceChangedAt, hasFormat(choices)].some(Boolean)
}

/** Where only high quality can be had, a creation begins with it, and nobody has chosen that. */
const hasFormat = ({ formatChosen, resolution, aspectRatio }: Partial<CreatorDraft>) =>
  formatChosen && (standardQualityAvailable() || resolution !== '768p' || aspectRatio !== 'source')

/** A new creation that is left as it was leaves nothing behind. */
export function forgetUntouched(): void {
  const { creationId: id } = creator
  if (!isUntouched(state.creatorDrafts[id] ?? {}) || liveTasks().some(task => ownerOf(task) === id)) return
  state.creations = state.creations.filter(creation => creation.id !== id)
  delete state.creatorDrafts[id]
  creator.sessions.delete(id)
  creator.creationId = ''
  vocaretLocal.persist()
}

/** Lists tell of finished work in brief: the open creation goes on from what they leave out. */
const isBrief = (task: TaskView) =>
  (task.status === 'succeeded' || task.status === 'planned') &&
  (!task.fingerprint || (task.operation === 'render' && !task.plan))

/** Opens a creation where the user can go on with it. */
export async function openCreation(id: string): Promise<void> {
  if (liveTasks().some(task => ownerOf(task) === id && isBrief(task))) {
    const navigation = ++shell.appNavigationSequence
    await vocaretLive.readCreation(id)
    if (navigation !== shell.appNavigationSequence) return
  }
  refreshTalkCapabilities()
  if (id !== creator.creationId) forgetUntouched()
  const record = recordOf(id)
  if (!record) return
  stopAudition()
  const stored = state.creatorDrafts[id]
  state.creatorDrafts[id] = stored ? completeDraft(stored) : newDraft()
  catchUp(id)
  creator.creationId = id
  creator.showList = false
  shell.projectId = record.projectId
  shell.route = 'ai'

  // What came of it while it was closed stands in the tasks.
  const last = creator.sessions.get(id)
  if (!last?.busy) creator.sessions.delete(id)
  const { renaming = false, renameValue = '' } = last ?? {}
  const { busy, final } = Object.assign(session(), { renaming, renameValue })
  if (final && !busy) draft().step = 2
  render()
}

/** Adds a creation to the open project, without showing it. */
export function addCreation(choices: CreatorDraft, about: Partial<Creation> = {}): string {
  const id = `creation-${crypto.randomUUID()}`
  const now = Date.now()
  state.creations.push({ id, projectId: shell.projectId, createdAt: now, updatedAt: now, ...about })
  state.creatorDrafts[id] = choices
  return id
}

let opening = false

export async function newCreation(): Promise<void> {
  if (opening) return
  opening = true
  const navigation = ++shell.appNavigationSequence
  try {
    if (host.live && !(await vocaretDesktopReady)) return status('创作空间尚未准备完成，请重新加载')
    if (navigation !== shell.appNavigationSequence) return
    if (!shell.projectId) {
      status('请先新建工程', 'note')
      return newProject()
    }
    await openCreation(addCreation(newDraft()))
    save()
  } catch (error) {
    status(messageOf(error, '创作未能打开，请重试'))
  } finally {
    opening = false
  }
}

/** Goes back to the list; the creation stays as it is, and so does its work. */
export function showList(): void {
  stopAudition()
  creator.showList = true
  shell.route = 'ai'
  render()
}
