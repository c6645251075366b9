import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import { $ } from '../../kit/html.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { kestoPreviewControls } from '../../kit/preview-controls.ts'
import { filled } from '../../kit/ui.ts'
import { render } from '../../shell/render.ts'
import { chosen, draft, save } from './draft.ts'
import { packagingFee, talkFee } from './fees.ts'
import { percentOf, phaseOf } from './phases.ts'
import { missingCredits, primary, stepIsOpen } from './primary.ts'
import { vocaretCreations } from './records.ts'
import { session } from './session.ts'
import { type CreatorSession, messageOf } from './state.ts'

// What the three steps have in common: the head with the way through them, the video, and the bar with the next thing
// to do.

const STEPS = ['创作内容', '风格设定', '成片预览']

/** A price after the words of a button. */
export const cost = (text: string) => (text ? html`<span class="cost">· ${text}</span>` : nothing)

export function pageHeader() {
  const { step } = draft()
  return html`<header class="head">
    <button type="button" class="plain icon-only" data-creator="creation-list" aria-label="返回列表" title="返回列表">${icon('arrow-left')}</button>
    ${title()}
    <nav class="steps" aria-label="创作阶段">${STEPS.map(
      (name, index) => html`<button type="button" class="plain" data-creator="step" data-step=${index}
        aria-current=${index === step ? 'step' : nothing} ?disabled=${!stepIsOpen(index)}>${index < step ? icon('check') : html`<i>${index + 1}</i>`}${name}</button>`,
    )}</nav>
  </header>`
}

function title() {
  const { busy, renaming, renameValue } = session()
  const name = vocaretCreations.title(draft())
  const button = (action: string, label: string, picture: 'check' | 'x' | 'pencil') =>
    html`<button type="button" class="plain icon-only" data-creator=${action} aria-label=${label} title=${label}>${icon(picture)}</button>`
  if (busy) return html`<h1 data-creation-title-label title=${name}>${name}</h1>`
  if (!renaming)
    return html`<h1 data-creation-title-label title=${name}>${name}</h1>
      <span class="line" data-creation-name-actions>${button('rename-creation', '编辑创作名称', 'pencil')}</span>`
  return html`<input data-creation-title maxlength="60" aria-label="创作名称" placeholder="未命名创作" .value=${live(renameValue)}
      @input=${typeName} @keydown=${nameKeys}>
    <span class="line" data-creation-name-actions>${button('save-creation-name', '保存创作名称', 'check')}${button('cancel-creation-name', '取消修改创作名称', 'x')}</span>`
}

const typeName = (event: Event) => {
  session().renameValue = (event.target as HTMLInputElement).value
}

function nameKeys(event: KeyboardEvent) {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  event.preventDefault()
  event.stopPropagation()
  if (event.key === 'Escape') endRenaming(false)
}

function startRenaming() {
  const own = session()
  if (!own.renaming) Object.assign(own, { renaming: true, renameValue: vocaretCreations.title(draft()) })
  render()
  const input = $<HTMLInputElement>('[data-creation-title]')
  input?.focus()
  input?.select()
}

function endRenaming(keep: boolean) {
  const own = session()
  if (keep) draft().title = own.renameValue.trim().slice(0, 60) || '未命名创作'
  Object.assign(own, { renaming: false, renameValue: '' })
  if (keep) save()
  render()
  $('[data-creator="rename-creation"]')?.focus()
}

export const titleActions = {
  'rename-creation': startRenaming,
  'save-creation-name': () => endRenaming(true),
  'cancel-creation-name': () => endRenaming(false),
}

/** The last row: on the left what one can go back to, on the right other ways and then the next thing to do. */
export function footer({ back = note(), others }: { back?: unknown; others?: unknown } = {}) {
  const { label, action, disabled } = primary()
  const pays = action === 'main' ? talkFee() : action === 'finish' ? packagingFee() : ''
  const onward = action === 'style-next'
  return html`<footer class="dock">${back}<div class="end">${others ?? nothing}<button type="button"
    class="primary ${onward ? '' : 'kx-ai-action'}" data-creator=${action ?? nothing} ?disabled=${disabled}
    aria-busy=${session().busy === 'checking' || nothing}>${onward ? nothing : icon('sparkles')}${label}${cost(pays)}${onward ? icon('arrow-right') : nothing}</button></div></footer>`
}

const note = () => {
  const text = missingCredits()
  return text ? html`<small class="warning" role="status">${text}</small>` : nothing
}

interface Preview {
  label: string
  /** Right of the label; the presenter's name unless said. */
  about?: unknown
  url?: string
  poster?: string
  size?: { width?: number; height?: number }
  /** The subtitles are not in the picture and are drawn over it. */
  liveSubtitles?: boolean
  /** A video that is being made has no controls; its picture brightens with the work. */
  making?: { done: number }
  below?: unknown
}

/**
 * The video of a step. The same elements serve all steps, so that a finished video appears where its picture was
 * waiting. `player.ts` makes the controls work.
 */
export function playerMarkup(preview: Preview): TemplateResult {
  const { label, about, url, poster, size = {}, liveSubtitles, making, below } = preview
  const { width = 9, height = 16 } = size
  const frame = { '--ratio': `${width / height}`, '--done': making ? `${making.done}` : '' }
  return html`<section class="stage" aria-label=${label} data-preview>
    <header class="line"><span>${label}</span>${about ?? html`<span class="end cut">${chosen().a?.name ?? '出镜形象'}</span>`}</header>
    <div class="screen"><figure class="frame ${making ? 'developing' : ''}" style=${styleMap(frame)}>${
      url || poster
        ? html`<video src=${url || nothing} poster=${poster || nothing} playsinline preload="metadata"></video>`
        : html`<p class="ui-empty">${icon('user')}选择出镜形象</p>`
    }${liveSubtitles ? html`<figcaption class="live-subtitle" data-live-subtitle hidden></figcaption>` : nothing}${
      making ? nothing : html`${progressMarkup()}${videoErrorMarkup()}`
    }</figure></div>
    ${making ? nothing : controls(!!url)}${below ?? nothing}
  </section>`
}

const controls = (usable: boolean) => html`<div class="player" data-preview-bar>
  <button type="button" class="plain icon-only" data-creator="preview-play" aria-label="播放预览" ?disabled=${!usable}></button><time>0:00</time>
  <input type="range" data-creator-seek min="0" max="100" step="0.1" value="0" aria-label="预览进度" ?disabled=${!usable} ${filled()}>
  ${kestoPreviewControls.markup()}</div>`

const UNDER_WAY: Partial<Record<CreatorSession['busy'], string>> = {
  main: '正在生成口播',
  plan: '正在安排画面',
  preview: '正在生成风格预览',
  final: '成片合成中',
}

/** How far the work is, over the video that it will replace. */
export function progressMarkup() {
  const own = session()
  const name = UNDER_WAY[own.busy]
  if (!name) return nothing
  const percent = percentOf(own)
  const label = own.busy === 'main' ? '口播生成进度' : '成片合成进度'
  return html`<div class="task"><span>${name}</span><span>${percent === undefined ? phaseOf(own, '准备中') : `${percent}%`}</span>
    <progress max="100" value=${percent ?? nothing} aria-label=${label}></progress></div>`
}

const FAILED = {
  main: { title: '口播生成未完成', step: 0, way: '返回创作内容' },
  final: { title: '成片合成未完成', step: 1, way: '返回风格设定' },
}

/** What went wrong with a video, where it would have been. */
export function videoErrorMarkup() {
  const { error, errorTarget } = session()
  if (!error || (errorTarget !== 'main' && errorTarget !== 'final')) return nothing
  const { title, step, way } = FAILED[errorTarget]
  return html`<div class="video-error" role="alert">${icon('circle-x')}<b>${title}</b><p>${messageOf({ message: error })}</p>
    <div class="line"><button type="button" data-creator="step" data-step=${step}>${way}</button>
    <button type="button" class="plain" data-creator="recover-tasks">查看详情</button></div></div>`
}
