import { render as draw, html, nothing } from 'lit-html'
import { icon } from '../kit/icon-runtime.ts'
import { shell } from '../state/shell-state.ts'
import { drawing, type Screen } from './screens.ts'

const entry = ([route, { name, icon: picture = 'circle-help', hint, approach }]: [string, Screen]) =>
  html`<button type="button" data-route=${route} aria-current=${route === shell.route ? 'page' : nothing} title=${hint ?? name}
    @pointerenter=${approach ?? nothing}>
    ${icon(picture)}<span>${name}</span></button>`

const menu = (place: Screen['menu']) =>
  Object.entries(drawing.screens)
    .filter(([, screen]) => screen.menu === place)
    .map(entry)

/** Shows the open project and leads to all of them. */
const projectTrigger = (name = '选择工程') =>
  html`<button type="button" class="project" id="project-manager-toggle" data-action="projects" title="工程管理：${name}"
    aria-haspopup="dialog" aria-label="工程空间，切换或管理工程">${icon('folder')}<span><small>工程空间</small><span class="cut"
    id="project-current-name">${name}</span></span>${icon('chevron-right')}</button>`

/** Draws what surrounds every screen: the navigation on the left and where one is in the top row. */
export function drawFrame() {
  const part = (id: string) => document.getElementById(id)!
  const project = shell.data.projects.find(({ id }) => id === shell.projectId)
  draw(
    html`<p class="brand">${icon('brand')}岚音口播</p>
      ${projectTrigger(project?.name)}
      <nav aria-label="主导航">${menu('main')}</nav>
      <nav aria-label="工具">${menu('tools')}</nav>`,
    part('sidebar'),
  )
  const screen = drawing.screens[shell.route]
  const scope = screen?.everywhere ? '全局管理' : (project?.name ?? '未选择工程')
  part('workspace-scope').textContent = part('workspace-scope').title = scope
  part('crumb').textContent = screen?.crumb?.() ?? screen?.name ?? ''
}
