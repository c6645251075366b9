import { kesto } from '../host/adapter.ts'
import { status } from '../kit/notice.ts'
import { shell } from '../state/shell-state.ts'
import type { Asset, Work } from '../state/types.ts'
import type { ActionHandler, Taker } from './dispatch.ts'
import { render } from './render.ts'
import { failureTakers } from './run.ts'
import { refresh } from './workspace.ts'

export const playable = ({ state, metadata }: Asset) =>
  state === '可用' && !!metadata?.video && !metadata.error && (metadata.duration ?? 0) > 0

/** The finished works of the open project whose file is there. */
export const visibleCompletedWorks = (): Work[] =>
  shell.data.works.filter(
    ({ status, type, outputBytes }) => status === 'success' && type !== 'preview' && outputBytes != null,
  )

/** The ticked works, in the order in which they were ticked. */
export const selectedWorkIds = (): string[] => {
  const usable = new Set(visibleCompletedWorks().map(({ id }) => id))
  return [...shell.selectedWorkIds].filter(id => usable.has(id))
}

export const workName = ({ output_path = '' }: Work) => output_path.split(/[\\/]/).at(-1) || '岚音作品'

/** Until the user ticks works, opening one that isn't ticked moves the tick there. */
export function selectWorkForPublishing(id: string): void {
  shell.outputPreview = id
  shell.route = 'tasks'
  if (!shell.workSelectionIsOwn && !shell.selectedWorkIds.has(id)) shell.selectedWorkIds = new Set([id])
  render()
}

/** Ticks works at once, also while an operation runs. */
export const tickWorks: Taker = target => {
  if (!(target instanceof HTMLInputElement)) return false
  const id = target.dataset.workSelect
  if (target.id === 'work-select-all')
    shell.selectedWorkIds = new Set(target.checked ? visibleCompletedWorks().map(work => work.id) : [])
  else if (id) target.checked ? shell.selectedWorkIds.add(id) : shell.selectedWorkIds.delete(id)
  else return false
  shell.workSelectionIsOwn = true
  render()
  return true
}

async function importWorks() {
  const { projectId } = shell
  const answer = await kesto.importWorks(projectId)
  if (!answer) return
  const { imported, skipped, admissionError } = answer
  if (admissionError) failureTakers.some(takes => takes(admissionError))
  await refresh() // only what is in the list can be ticked
  if (imported.length && projectId === shell.projectId) {
    shell.outputPreview = imported[0]!.id
    shell.selectedWorkIds = new Set(imported.map(({ id }) => id))
    shell.workSelectionProject = projectId
    shell.workSelectionIsOwn = false
    render()
  }
  const left = skipped.length ? `，跳过 ${skipped.length} 个（${skipped[0]!.reason}）` : ''
  status(
    `已导入 ${imported.length} 个作品${left}${imported.length ? '；可直接选择账号发布' : ''}`,
    imported.length ? 'done' : 'failed',
  )
}

const actions: Record<string, (id: string) => unknown> = {
  'import-works': importWorks,
  output: id => kesto.revealOutput(id),
  'play-output': id => selectWorkForPublishing(id),
  data: () => kesto.openData(),
}

/** The last of the chain: what no screen took. */
export const shellAction: ActionHandler = async (action, id = '') => {
  await actions[action]?.(id)
  return action in actions
}
