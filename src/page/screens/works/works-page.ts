import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { ActionHandler } from '../../frame/dispatch.ts'
import type { Screen } from '../../frame/screens.ts'
import { visibleCompletedWorks } from '../../frame/works.ts'
import { refresh } from '../../frame/workspace.ts'
import { deleteLocal } from '../../host/deletion.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { kestoConfirm } from '../../kit/confirm.ts'
import { clock, formatWorkFileSize } from '../../kit/format.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { kestoUI } from '../../kit/ui-components.ts'
import { exportBundle, exportVideo, showExportPicker } from '../../player/exports.ts'
import { playerControls } from '../../player/player.ts'
import { shell } from '../../state/shell-state.ts'
import type { Work } from '../../state/types.ts'
import { openCreation } from '../creator/list/opening.ts'
import { recordOf } from '../creator/state.ts'
import { formatWorkCreatedTime, frameOf, workDisplayName } from './work-facts.ts'

// The screen "我的作品": the finished videos of the open project, and the one that is being looked at.

export const worksScreen: Screen = { name: '我的作品', menu: 'main', icon: 'tasks', view: renderWorks, enter: refresh }

function renderWorks(): TemplateResult {
  const works = visibleCompletedWorks()
  const chosen = works.find(({ id }) => id === shell.outputPreview) ?? works[0]
  shell.outputPreview = chosen?.id ?? ''
  const head = html`<header class="head"><h1>我的作品</h1></header>`
  if (!chosen) return html`${head}${empty}`
  return html`${head}
    <div class="three">
      <section class="works" aria-labelledby="works-title">
        <header class="line"><h2 id="works-title">成片列表</h2><small>${works.length}</small></header>
        <ul>${repeat(
          works,
          ({ id }) => id,
          work => renderWorkListRow(work, work === chosen),
        )}</ul>
      </section>
      ${workPanel(chosen)}
    </div>
    ${dock(chosen)}`
}

const empty = kestoUI.empty({
  icon: 'clapperboard',
  title: '还没有作品',
  description: '完成的视频保存后，会出现在这里。',
  label: '开始创作',
  route: 'ai',
})

const isTalk = ({ sourceKind }: Work) => sourceKind === 'talk'

function renderWorkListRow(work: Work, isChosen: boolean): TemplateResult {
  const { id, poster, url, media } = work
  const name = workDisplayName(work)
  return html`<li><button type="button" class="plain" data-action="play-output" data-id=${id} title=${name} aria-current=${isChosen || nothing}>${
    poster
      ? html`<img class="thumb" src=${poster} alt="" loading="lazy">`
      : html`<video class="thumb" src="${url}#t=0.1" muted preload="metadata" tabindex="-1" aria-hidden="true"></video>`
  }<span><b>${name}</b><small>${isTalk(work) ? '口播视频' : '成片'}${media ? ` · ${clock(media.duration)}` : nothing}</small></span></button></li>`
}

function workPanel(work: Work): TemplateResult {
  const { id, url, outputBytes, media } = work
  const { width, height, text } = frameOf(work)
  const showFault = (event: Event) => {
    ;(event.target as HTMLElement).parentElement!.querySelector<HTMLElement>('.video-error')!.hidden = false
  }
  return html`<section class="stage" aria-label="作品" data-preview>
    <header class="line"><h2 class="cut" title=${workDisplayName(work)}>${workDisplayName(work)}</h2></header>
    <div class="screen">${keyed(
      id,
      html`<figure class="frame" style=${styleMap({ '--ratio': `${width / height}` })}><video src=${url ?? nothing}
        playsinline preload="metadata" @error=${showFault}></video><p class="video-error" role="alert"
        hidden>${icon('circle-x')}视频预览加载失败，请重新打开作品。</p></figure>`,
    )}</div>
    ${playerControls(!!url, { name: `work-${id}` })}
    <p class="facts"><span>${text}</span>${media ? html`<span>${clock(media.duration)}</span>` : nothing}<span>文件大小：${formatWorkFileSize(outputBytes)}</span><span>创作时间：${formatWorkCreatedTime(work)}</span></p>
  </section>`
}

function dock(work: Work): TemplateResult {
  const { id, creationId = '' } = work
  const button = (action: string, label: string, kind = '') => actionButton(action, label, { id, kind })
  return html`<footer class="dock">${button('work-remove', '删除作品', 'plain')}<div class="end">${
    recordOf(creationId) ? button('work-creation', '打开创作') : nothing
  }${
    isTalk(work)
      ? button('work-export', '导出视频', 'primary')
      : html`${button('work-export-part', '单独导出')}${button('work-export-all', '导出完整文件', 'primary')}`
  }</div></footer>`
}

async function removeWork(work: Work): Promise<void> {
  const name = workDisplayName(work)
  const { response } = await kestoConfirm({
    title: '删除作品？',
    message: recordOf(work.creationId ?? '')
      ? `“${name}”将从我的作品中移除。它的创作保留，可以从那里重新保存。`
      : `“${name}”的视频文件将从本机删除，无法恢复。`,
    buttons: ['取消', '删除'],
    type: 'warning',
  })
  if (response !== 1) return
  await deleteLocal('work', work.id)
  await refresh()
  status('作品已删除')
}

const actions: Record<string, (work: Work) => unknown> = {
  'work-remove': removeWork,
  'work-creation': ({ creationId }) => openCreation(creationId!),
  'work-export': exportVideo,
  'work-export-part': showExportPicker,
  'work-export-all': exportBundle,
}

export const workAction: ActionHandler = async (action, id) => {
  const work = visibleCompletedWorks().find(work => work.id === id)
  if (!work || !actions[action]) return false
  await actions[action](work)
  return true
}
