import { html, type TemplateResult } from 'lit-html'
import type { ActionHandler } from '../../../frame/dispatch.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { shell } from '../../../state/shell-state.ts'
import { openRecycleBin } from './recycle-bin.ts'
import { throwAway } from './throw-away.ts'

let counted: { data?: unknown; projectId?: string; count?: number } = {}

/** How much lies in the open project's bin, as far as it is known. Every new snapshot has it counted again. */
function count(): number | undefined {
  const { data, projectId } = shell
  if (counted.data !== data) {
    const mine = { data, projectId, count: counted.projectId === projectId ? counted.count : undefined }
    counted = mine
    kesto.libraryTrash(projectId).then(
      rows => {
        const isNews = mine.count !== rows.length
        mine.count = rows.length
        if (isNews && mine === counted && shell.route === 'tasks') render()
      },
      () => {}, // it is opened without its count
    )
  }
  return counted.count
}

export const binButton = (): TemplateResult =>
  actionButton('library-trash', html`回收站${shell.projectId ? html` <small>${count() || ''}</small>` : ''}`, {
    kind: 'plain',
    disabled: !shell.projectId,
  })

const ACTIONS: Record<string, (id?: string) => unknown> = {
  'library-trash': openRecycleBin,
  'work-delete': id => id && throwAway([id]),
  'work-delete-selected': () => throwAway(),
}

export const binAction: ActionHandler = async (action, id) => {
  await ACTIONS[action]?.(id)
  return action in ACTIONS
}
