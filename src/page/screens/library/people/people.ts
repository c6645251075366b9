import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Presenter, projectPresenters } from '../../../frame/product.ts'
import { growingList } from '../../../kit/growing-list.ts'
import { type IconName, icon } from '../../../kit/icon-runtime.ts'
import { shell } from '../../../state/shell-state.ts'
import { openDigitalPerson } from '../digital-person/dialog.ts'
import { pendingCard } from '../digital-person/pending.ts'
import { pendingResults } from '../digital-person/tasks.ts'
import { noProject } from '../project-assets.ts'
import type { LibraryTab } from '../tab.ts'
import { showDetails } from './details.ts'
import { frameSize, playTime, voiceName } from './facts.ts'
import { openImport } from './import-dialog.ts'

/** The presenters of the open project, each video with a card of its own. */
export const peopleTab: LibraryTab = {
  id: 'people',
  label: '出镜形象',
  count: () => projectPresenters().length,
  view: renderPeople,
  drop: { label: '拖入人物视频', accept: 'video/*', take: ([file]) => openImport(file) },
  buttons:
    () => html`${projectPresenters().length ? importButton('plus') : nothing}<button type="button" class="primary kx-ai-action"
    data-avatar-new @click=${() => openDigitalPerson()}>${icon('sparkles')}创建数字人</button>`,
}

const importButton = (picture: IconName) =>
  html`<button type="button" data-vc="appearance-import" @click=${() => openImport()}>${icon(picture)}导入出镜形象</button>`

function renderPeople(): TemplateResult {
  const presenters = projectPresenters()
  if (!shell.projectId) return noProject('user', '出镜形象')
  const pending = pendingResults()
  if (!presenters.length && !pending.length) return nobody()
  return html`<div class="choices scroll people">${repeat(pending, ({ id }) => id, pendingCard)}${growingList(
    presenters,
    ({ appearance }) => appearance.id,
    card,
  )}</div>`
}

const nobody = () =>
  html`<div class="ui-empty scroll">${icon('user')}<h2>还没有出镜形象</h2><p>上传清晰人物视频，检测通过后即可用于口播。</p>
  ${importButton('upload')}</div>`

function card(presenter: Presenter): TemplateResult {
  const { id, name, poster, video, duration = 0 } = presenter.appearance
  const start = Math.min(0.1, duration / 2) // the first picture may be black
  return html`<button type="button" class="card" aria-haspopup="dialog" aria-label="查看${name}详情" data-appearance-card=${id}
    @click=${() => showDetails(id)}>${
      poster
        ? html`<img src=${poster} alt="" loading="lazy" decoding="async">`
        : html`<video src=${video ? `${video}#t=${start}` : nothing} muted preload="metadata" tabindex="-1"></video>`
    }<span><b>${name}</b><small>${voiceName(presenter)}</small><small>${frameSize(presenter.appearance)} · ${playTime(presenter.appearance)}</small></span></button>`
}
