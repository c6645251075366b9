import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { Screen } from '../../frame/screens.ts'
import { visibleCompletedWorks } from '../../frame/works.ts'
import { isPublishingKnown } from '../../host/publishing.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { growingList } from '../../kit/growing-list.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { choice } from '../../kit/ui.ts'
import { shell } from '../../state/shell-state.ts'
import type { Work } from '../../state/types.ts'
import { chosenAccounts } from '../publishing/accounts.ts'
import { renderWorkPublishing } from '../publishing/editor.ts'
import { isGenerating, writingLabel } from '../publishing/generation.ts'
import { deliverySummary } from '../publishing/summary.ts'
import { isReading, readAhead, showOutcome } from '../publishing/sync.ts'
import { timingBadge } from '../publishing/timing.ts'
import { unread } from '../publishing/unread.ts'
import { binButton } from './bin/bin.ts'
import { thumbnail } from './thumbnail.ts'
import { workDisplayName } from './work-facts.ts'
import { workPanel } from './work-panel.ts'

// The screen "我的作品": the finished videos of the open project, the one that is being looked at, and what it is
// published with.

export const worksScreen: Screen = {
  name: '我的作品',
  menu: 'main',
  icon: 'tasks',
  view: renderWorks,
  approach: readAhead,
  enter: () => void showOutcome(), // what is known shows at once
}

function renderWorks(): TemplateResult {
  const works = visibleCompletedWorks()
  const chosen = works.find(({ id }) => id === shell.outputPreview) ?? works[0]
  shell.outputPreview = chosen?.id ?? ''
  keepSelection(works, chosen)
  if (!chosen)
    return html`${heading(works)}${isPublishingKnown(shell.projectId) ? empty() : unread('作品列表', 'tasks')}`
  return html`${heading(works)}
    <div class="three">
      ${workList(works, chosen)}
      ${workPanel(chosen)}
      ${renderWorkPublishing(chosen)}
    </div>
    ${dock()}`
}

/** Every project begins with its newest work ticked; what has left the list is ticked no longer. */
function keepSelection(works: Work[], chosen: Work | undefined): void {
  const isLoaded = shell.loadedProject === shell.projectId
  if (isLoaded && shell.workSelectionProject !== shell.projectId && chosen) {
    shell.workSelectionProject = shell.projectId
    shell.workSelectionIsOwn = false
    shell.selectedWorkIds = new Set([chosen.id])
  }
  const ids = new Set(works.map(({ id }) => id))
  for (const id of shell.selectedWorkIds) if (!ids.has(id)) shell.selectedWorkIds.delete(id)
}

function heading(works: Work[]): TemplateResult {
  const { projectId, data } = shell
  const ids = new Set(works.map(({ id }) => id))
  const summary = deliverySummary(data.publishing.deliveries.filter(({ workId }) => ids.has(workId)))
  return html`<header class="head"><h1>我的作品</h1>${
    summary
      ? html`<small>${summary}</small><button type="button" class="plain" data-route="publishQueue">查看队列</button>`
      : nothing
  }<div class="tools">${
    works.length ? actionButton('import-works', '导入作品', { kind: 'plain', disabled: !projectId }) : nothing
  }${binButton()}</div></header>`
}

const empty = () => html`<div class="ui-empty">${icon('clapperboard')}<h2>还没有作品</h2>
  <p>完成的视频保存后，会出现在这里。</p>
  <div class="line"><button type="button" class="primary" data-route="ai">${icon('sparkles')}开始创作</button>${actionButton(
    'import-works',
    '导入作品',
    { disabled: !shell.projectId },
  )}</div></div>`

function workList(works: Work[], chosen: Work): TemplateResult {
  const { size } = shell.selectedWorkIds
  return html`<section class="works" aria-labelledby="works-title" aria-busy=${isReading()}>
    <header class="line"><h2 id="works-title">成片列表</h2><small>${works.length}</small>
      <label class="choice end">${choice(html`<input type="checkbox" id="work-select-all" .checked=${live(size === works.length)}
        .indeterminate=${live(size > 0 && size < works.length)}>`)}全选</label></header>
    <ul>${growingList(
      works,
      ({ id }) => id,
      work => row(work, work === chosen),
    )}</ul>
  </section>`
}

function row(work: Work, isChosen: boolean): TemplateResult {
  const { id } = work
  const name = workDisplayName(work)
  return html`<li>${choice(html`<input type="checkbox" data-work-select=${id} aria-label="选择 ${name}"
      .checked=${live(shell.selectedWorkIds.has(id))}>`)}<button type="button" data-action="play-output" data-id=${id} title=${name}
      aria-current=${isChosen || nothing}>${thumbnail(work)}<span><b>${name}</b><small>${timingBadge(id)}</small></span></button></li>`
}

/** What is done with all ticked works at once. */
function dock(): TemplateResult {
  const chosen = visibleCompletedWorks().filter(({ id }) => shell.selectedWorkIds.has(id))
  const works = chosen.length
  const accounts = chosenAccounts().length
  const busy = isGenerating()
  const picked = accounts ? `已选 ${works} 部作品` : `已选 ${works} 部作品，选择账号后即可发布`
  return html`<footer class="dock"><span>${works ? picked : '勾选要操作的作品'}</span>${actionButton(
    'work-delete-selected',
    '批量移入回收站',
    { kind: 'plain', disabled: !works, title: `将勾选的 ${works} 部作品移入回收站` },
  )}
    <div class="end">${actionButton('publish-choose-accounts', accounts ? `已选 ${accounts} 个账号` : '选择账号', { kind: 'plain' })}${actionButton(
      'publish-batch-ai',
      writingLabel('填写选中作品', chosen),
      { disabled: busy || !works, busy, title: `为选中的 ${works} 个作品填写发布内容` },
    )}${actionButton('publish-batch-send', works > 1 ? `一键发布（${works}）` : '一键发布', {
      kind: 'primary',
      disabled: !works || !accounts,
    })}</div></footer>`
}
