/*
 * Makes a short sample in the chosen style and plays it in a dialog. The dialog opens at once and
 * draws one of three states from two local variables: waiting, an error message, or the answer.
 * The operation fills those variables, and its plan is stored in the session and the draft so that
 * later composing can go on from it.
 */
import { html } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { StylePreview } from '../../../../shared/video/render-config.ts'
import { host } from '../../../host/bridge.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { pausePreview } from '../../../player/player.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { planAnew } from '../making/generate.ts'
import { operation } from '../making/operation.ts'
import { phaseOf } from '../phases.ts'
import { session } from '../session.ts'
import { renderConfig, reusablePlan } from './packaging.ts'

const waiting = (phase: string) =>
  html`<div class="ui-empty" role="status">${phase}<progress aria-label="片段编排进度"></progress></div>`

/** Plays the first seconds in the chosen style. Their plan is then the plan of the whole video. */
export async function tryStyle(): Promise<void> {
  const own = session()
  const { main, planTaskId, busy } = own
  if (!main || busy) return
  pausePreview()
  // Without known dimensions the video is taken as upright, 9 to 16, which gives the narrow
  // dialog.
  const { width = 9, height = 16 } = main
  let message = ''
  let answer: StylePreview | undefined

  const screen = () => {
    if (message) return html`<p class="error" role="alert">${message}</p>`
    if (!answer) return waiting(phaseOf(own, '正在编排片段…'))
    const { url, html: page = '', duration } = answer
    // An answer without a url is shown as a page; the sandbox lets its scripts run but keeps it in
    // an origin of its own.
    if (!url) return html`<iframe title="当前口播风格试看" sandbox="allow-scripts" srcdoc=${page}></iframe>`
    const stop = ({ target }: Event) => {
      const video = target as HTMLVideoElement
      if (video.currentTime >= duration) video.pause()
    }
    return html`<video src=${url} controls autoplay playsinline @timeupdate=${stop}></video>`
  }
  const dialog = vcModal(
    '口播风格试看',
    () => html`<figure class="frame" style=${styleMap({ '--ratio': `${width / height}` })}>${screen()}</figure>`,
    undefined,
    { width: width > height ? '960px' : '480px', layout: 'try-out' },
  )
  // The waiting text is worked out only when drawn, so the dialog is redrawn every second to keep
  // it current.
  const ticking = setInterval(() => redraw(dialog), 1000)
  await operation({
    busy: 'preview',
    pays: 'finish',
    async call() {
      const planned = await planAnew(main.id, true)
      // A fresh plan comes first, then a reusable one, with the session's own preferred; an empty
      // string means there is none.
      const planId = planned?.id ?? reusablePlan(main.id, planTaskId)
      return host.previewStyle({ ...renderConfig(main.id), planId })
    },
    keep(preview, owner) {
      // If the dialog was closed meanwhile, the result is dropped and the earlier plan stays.
      if (!dialog.open) return
      answer = preview
      Object.assign(own, { plan: preview.plan, planTaskId: preview.id })
      vocaretLocal.state.creatorDrafts[owner]!.planId = preview.id
    },
    failed: text => (message = text),
    otherwise: '试看未完成，请重试',
  })
  clearInterval(ticking)
  if (answer || message) redraw(dialog)
  else dialog.close() // nothing was asked for: the price has changed
}
