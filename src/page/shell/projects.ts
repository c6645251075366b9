import { html } from 'lit-html'
import { icon } from '../kit/icon-runtime.ts'
import { shell } from '../state/shell-state.ts'

/** The button in the navigation that shows the open project and leads to all of them. */
export function projectTrigger() {
  const name = shell.data.projects.find(({ id }) => id === shell.projectId)?.name ?? '选择工程'
  return html`<button type="button" class="project" id="project-manager-toggle" title="工程管理：${name}"
    aria-label="工程空间，切换或管理工程">${icon('folder')}<span><small>工程空间</small><span class="cut"
    id="project-current-name">${name}</span></span>${icon('chevron-right')}</button>`
}
