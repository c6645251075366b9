import { render as draw, html, nothing } from 'lit-html'
import { icon } from '../kit/icon-runtime.ts'
import { shell } from '../state/shell-state.ts'
import { projectTrigger } from './projects.ts'
import { drawing, type Screen } from './screens.ts'

const entry = ([route, { name, icon: picture = 'circle-help', hint }]: [string, Screen]) =>
  html`<button type="button" data-route=${route} aria-current=${route === shell.route ? 'page' : nothing} title=${hint ?? name}>
    ${icon(picture)}<span>${name}</span></button>`

const menu = (place: Screen['menu']) =>
  Object.entries(drawing.screens)
    .filter(([, screen]) => screen.menu === place)
    .map(entry)

/** Draws what surrounds every screen: the navigation on the left and where one is in the top row. */
export function drawFrame() {
  const part = (id: string) => document.getElementById(id)!
  draw(
    html`<p class="brand">${icon('brand')}岚音口播</p>
      ${projectTrigger()}
      <nav aria-label="主导航">${menu('main')}</nav>
      <nav aria-label="工具">${menu('tools')}</nav>`,
    part('sidebar'),
  )
  const screen = drawing.screens[shell.route]
  const project = shell.data.projects.find(({ id }) => id === shell.projectId)
  const scope = screen?.everywhere ? '全局管理' : (project?.name ?? '未选择工程')
  part('workspace-scope').textContent = part('workspace-scope').title = scope
  part('crumb').textContent = screen?.crumb?.() ?? screen?.name ?? ''
}
