import { html, nothing, type TemplateResult } from 'lit-html'
import { chosen, draft } from '../draft.ts'
import { footer, playerMarkup, stepPage } from '../frame-parts.ts'
import { elapsedLabel, estimateLabel, percentOf, phaseOf } from '../phases.ts'
import { session } from '../session.ts'
import { hasStopped } from './recovery.ts'

// What is shown while a video is made: its picture lies in the dark and brightens with the work.

interface Waiting {
  name: string
  title: string
  failed: string
  /** Said until the back end tells more. */
  first: string
  dock: TemplateResult
}

export function waitingRoom({ name, title, failed, first, dock }: Waiting) {
  const own = session()
  const { a } = chosen()
  const percent = percentOf(own)
  const picture = playerMarkup({
    label: a?.name ?? '出镜形象',
    about: html`<span class="end">${draft().resolution.toUpperCase()}</span>`,
    poster: a?.poster,
    size: own.main ?? a,
    making: { done: own.busy ? (percent ?? 0) / 100 : 0.2 },
  })
  const progress = html`<h2>${title}</h2>
    <output data-main-percent ?hidden=${percent === undefined}>${percent}%</output>
    <progress max="100" value=${percent ?? nothing} aria-label="${name}进度" data-main-progress></progress>
    <p data-main-phase>${phaseOf(own, first)}</p>
    <small><span data-main-elapsed>${elapsedLabel(own)}</span><span data-main-estimate>${estimateLabel(own)}</span></small>`
  const trouble = html`<h2>${failed}</h2><p class="error" role="alert" data-main-phase>${own.error || '请返回创作内容重试'}</p>`
  const editor = html`<section class="editor waiting-room" aria-label=${name} data-generation-card>${own.busy ? progress : trouble}</section>`
  return stepPage(picture, editor, dock)
}

/** Stands in for the second step until there is a talking video. */
export const generationPage = () =>
  waitingRoom({
    name: '口播生成',
    title: '正在生成口播',
    failed: '口播生成未完成',
    first: '准备人物画面',
    dock: session().busy ? footer() : wayBack(),
  })

const wayBack = () => html`<footer class="dock"><div class="end">
  ${hasStopped() ? html`<button type="button" data-creator="recover-tasks">查看详情</button>` : nothing}
  <button type="button" class="primary" data-creator="edit-content">返回创作内容</button>
</div></footer>`
