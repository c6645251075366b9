import { html } from 'lit-html'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import { newCreation, openCreation, showList } from './opening.ts'
import { vocaretCreations } from './records.ts'
import { liveTasks } from './state.ts'

export function creationList() {
  const { state } = vocaretLocal
  const rows = vocaretCreations.migrate(state, liveTasks()).filter(({ projectId }) => projectId === shell.projectId)
  return html`<header class="head"><h1>AI 创作</h1><div class="tools"><button type="button" class="primary" data-creator="creation-new">新建创作</button></div></header>
    <div class="list-page"><div></div><ul class="scroll">${rows.map(
      record => html`<li class="line"><button type="button" class="plain" data-creator="creation-open" data-id=${record.id}>${vocaretCreations.title(state.creatorDrafts[record.id])}</button>
        <small class="end">${vocaretCreations.status(record, state, liveTasks()).label}</small></li>`,
    )}</ul></div>`
}

export const listActions = {
  'creation-new': newCreation,
  'creation-list': showList,
  'creation-open': (button: HTMLElement) => openCreation(button.dataset.id!),
}
