import { html } from 'lit-html'
import { openRoute } from '../../frame/dispatch.ts'

const leave = ({ currentTarget }: Event) => {
  ;(currentTarget as HTMLElement).closest('dialog')!.close()
  openRoute('assets')
}

/** Leads from a dialog to where there is more to choose from. */
export const libraryButton = html`<button type="button" class="plain" @click=${leave}>管理素材库</button>`
