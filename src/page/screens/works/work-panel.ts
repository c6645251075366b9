import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import { workName } from '../../frame/works.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { clock, formatWorkFileSize } from '../../kit/format.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { playerControls } from '../../player/player.ts'
import type { Work } from '../../state/types.ts'
import { formatWorkCreatedTime, frameOf, madeOf, workDisplayName } from './work-facts.ts'
import { openWorkMenu } from './work-menu.ts'

/** The work that is being looked at: its video, and what there is to know of it. */
export function workPanel(work: Work): TemplateResult {
  const { id, url, poster, outputBytes, media } = work
  const { width, height, text } = frameOf(work)
  const parts = madeOf(work)
  const showFault = (event: Event) => {
    ;(event.target as HTMLElement).parentElement!.querySelector<HTMLElement>('.video-error')!.hidden = false
  }
  return html`<section class="stage" aria-label="作品" data-preview>
    <header class="line"><h2 class="cut" title=${workName(work)}>${workDisplayName(work)}</h2>
      <div class="end">${actionButton('output', '', { id, kind: 'plain', title: '打开输出文件夹' })}<button type="button"
        class="plain icon-only" aria-label="更多操作" title="更多操作" aria-haspopup="menu"
        @click=${(event: Event) => openWorkMenu(event.currentTarget as HTMLElement, work)}>${icon('ellipsis')}</button></div></header>
    <div class="screen">${keyed(
      id,
      html`<figure class="frame" style=${styleMap({ '--ratio': `${width / height}` })}><video src=${url ?? nothing}
        poster=${poster || nothing}
        playsinline preload="metadata" @error=${showFault}></video><p class="video-error" role="alert"
        hidden>${icon('circle-x')}视频预览加载失败，请重新打开作品或打开作品文件夹检查。</p></figure>`,
    )}</div>
    ${playerControls(!!url, { name: `work-${id}`, sound: 'works' })}
    <p class="facts"><span>${text}</span>${media ? html`<span>${clock(media.duration)}</span>` : nothing}${parts ? html`<span>${parts}</span>` : nothing}<span>文件大小：${formatWorkFileSize(outputBytes)}</span><span>创作时间：${formatWorkCreatedTime(work)}</span></p>
  </section>`
}
