import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import { playerControls } from './player.ts'

interface Shown {
  label: string
  /** Right of the label. */
  about?: unknown
  url: string
  poster?: string
  width?: number
  height?: number
}

/** The video that a dialog is about, at its left. The dialog keeps its player with `keepPlayer`. */
export const videoStage = ({ label, about, url, poster, width = 9, height = 16 }: Shown): TemplateResult =>
  html`<section class="stage" aria-label=${label}>
    <header class="line"><span>${label}</span>${about ?? nothing}</header>
    <div class="screen"><figure class="frame" style=${styleMap({ '--ratio': `${width / height}` })}>${keyed(
      url,
      html`<video src=${url || nothing} poster=${poster || nothing} playsinline preload="metadata" aria-label=${label}></video>`,
    )}</figure></div>
    ${playerControls(!!url, { name: url })}
  </section>`

/** A file can't be deleted while a player has it open. The answer gives it back when it stays after all. */
export function dropMedia(part: ParentNode): () => void {
  const players = [...part.querySelectorAll<HTMLMediaElement>('video, audio')].map(media => {
    const source = media.getAttribute('src')
    media.pause()
    media.removeAttribute('src')
    media.load()
    return () => source && media.setAttribute('src', source)
  })
  return () => {
    for (const giveBack of players) giveBack()
  }
}
