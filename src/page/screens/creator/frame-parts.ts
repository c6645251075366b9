import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { icon } from '../../kit/icon-runtime.ts'
import { type Playing, playerControls } from '../../player/player.ts'
import { shownIn } from '../../player/subtitles.ts'
import { chosen, draft } from './draft.ts'
import { cost, packagingFee, talkFee } from './fees.ts'
import { hasStopped } from './making/recovery.ts'
import { percentOf, phaseOf } from './phases.ts'
import { missingChoice, missingCredits, primary, stepIsOpen } from './primary.ts'
import { session } from './session.ts'
import { type CreatorSession, creator, isShown } from './state.ts'
import { captionOf } from './style/packaging.ts'
import { titleMarkup } from './title.ts'

// What the three steps have in common: the head with the way through them, the video, and the bar with the next thing
// to do.

const STEPS = ['创作内容', '风格设定', '成片预览']

export function pageHeader() {
  const { step } = draft()
  return html`<header class="head">
    <button type="button" class="plain icon-only" data-creator="creation-list" aria-label="返回列表" title="返回列表">${icon('arrow-left')}</button>
    ${titleMarkup()}
    <nav class="steps" aria-label="创作阶段">${STEPS.map(
      (name, index) => html`<button type="button" class="plain" data-creator="step" data-step=${index}
        aria-current=${index === step ? 'step' : nothing} ?disabled=${!stepIsOpen(index)}>${index < step ? icon('check') : html`<i>${index + 1}</i>`}${name}</button>`,
    )}</nav>
  </header>`
}

/** The last row: on the left what one can go back to, on the right other ways and then the next thing to do. */
export function footer({ back = note(), others }: { back?: unknown; others?: unknown } = {}) {
  const { label, action, disabled } = primary()
  const { busy } = session()
  const isPaid = (action === 'main' || action === 'finish') && !(busy && busy !== 'checking')
  const fee = !isPaid ? '' : action === 'main' ? talkFee() : packagingFee()
  const onward = action === 'style-next'
  return html`<footer class="dock">${back}<div class="end">${others ?? nothing}<button type="button"
    class="primary ${isPaid ? 'kx-ai-action' : ''}" data-creator=${action ?? nothing} ?disabled=${disabled}
    aria-busy=${busy === 'checking' || nothing}>${isPaid ? icon('sparkles') : nothing}${label}${cost(fee)}${onward ? icon('arrow-right') : nothing}</button></div></footer>`
}

/** Why the next thing can't be done. */
const note = () => {
  const text = missingCredits()
  return text
    ? html`<small class="warning" role="status">${text} <button type="button" class="link" data-action="account-recharge">去充值</button></small>`
    : html`<small role="status">${missingChoice()}</small>`
}

/** One step. Its elements serve all steps, so that a finished video appears where its picture was waiting. */
export const stepPage = (video: TemplateResult, editor: TemplateResult, dock: TemplateResult) =>
  html`<div class="split">${video}${editor}</div>${dock}`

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
}

/** The video of a step. */
export function playerMarkup(preview: Preview): TemplateResult {
  const { label, about, url, poster, size = {}, liveSubtitles, making } = preview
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
    ${making ? nothing : playerControls(!!url, playing())}
  </section>`
}

/** What plays here: the talking video or the finished one, whose subtitles are drawn as they are chosen now. */
const playing: () => Playing = () => ({
  name: `creator-${creator.creationId}`,
  isLocked: () => isShown() && session().busy === 'final', // the video that is made will take its place
  subtitles: () => ({ cues: shownIn(session().plan), preset: captionOf() }),
  goesOn() {
    const { compareTime: time, comparePlaying: plays } = session()
    delete session().compareTime
    return time === undefined ? undefined : { time, plays }
  },
})

const UNDER_WAY: Partial<Record<CreatorSession['busy'], string>> = {
  main: '正在生成口播',
  plan: '正在安排画面',
  preview: '正在生成风格预览',
  final: '成片合成中',
  'subtitle-preview': '正在准备字幕编辑',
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
  if (errorTarget === 'final' && draft().step !== 2) return nothing // the talking video is finished
  const { title, step, way } = FAILED[errorTarget]
  return html`<div class="video-error" role="alert">${icon('circle-x')}<b>${title}</b><p>${error}</p>
    <div class="line"><button type="button" data-creator="step" data-step=${step}>${way}</button>
    ${hasStopped() ? html`<button type="button" class="plain" data-creator="recover-tasks">查看详情</button>` : nothing}</div></div>`
}
