/*
 * Shows the talking video beside the style editor, or the generation page while there is no such
 * video or a new one is being made in its place.
 */
import { html } from 'lit-html'
import { footer, playerMarkup } from './frame-parts.ts'
import { session } from './session.ts'
import { generationPage } from './waiting-room.ts'

export function stylePage() {
  const { main, busy } = session()
  if (!main || busy === 'main') return generationPage()
  return html`<div class="split">${playerMarkup({ label: '口播视频', url: main.url, size: main })}
      <section class="editor" aria-labelledby="style-title"><header class="line"><h2 id="style-title">风格设定</h2></header></section>
    </div>${footer()}`
}
