import { html } from 'lit-html'
import { openRoute } from '../../frame/dispatch.ts'
import { library, type TabId } from '../library/tab.ts'

const leaveFor =
  (tab: TabId) =>
  ({ currentTarget }: Event) => {
    ;(currentTarget as HTMLElement).closest('dialog')!.close()
    library.wanted = tab
    openRoute('assets')
  }

/** Leads from a dialog to where there is more to choose from. */
export const libraryButton = (tab: TabId) =>
  html`<button type="button" class="plain" @click=${leaveFor(tab)}>管理素材库</button>`
