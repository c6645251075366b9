/*
 * Draws the creation's name and lets the user change it in place. The session holds renaming and
 * renameValue: startRenaming fills them, typing updates renameValue, and takeName or a cancel
 * clears them and draws again. A name that differs is written to the draft and saved, then passed
 * to nameWorks.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { UNNAMED } from '../../../shared/creation/title.ts'
import { render } from '../../frame/render.ts'
import { $ } from '../../kit/html.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { endedByKey, takenByLeaving } from '../../kit/name-in-place.ts'
import { status } from '../../kit/notice.ts'
import { nameWorks } from '../publishing/drafts.ts'
import { draft, save } from './draft.ts'
import { vocaretCreations } from './making/records.ts'
import { session } from './session.ts'
import { creator } from './state.ts'

const NAMING = '[data-creation-title], [data-creation-name-actions]'

/** The name of a creation, which can be changed where it stands. */
export function titleMarkup() {
  const { busy, renaming, renameValue } = session()
  const name = vocaretCreations.title(draft())
  const button = (action: string, label: string, picture: 'check' | 'x' | 'pencil') =>
    html`<button type="button" class="plain icon-only" data-creator=${action} aria-label=${label} title=${label}>${icon(picture)}</button>`
  // While the session is busy the name can't be changed, even if renaming had begun.
  if (busy) return html`<h1 data-creation-title-label title=${name}>${name}</h1>`
  if (!renaming)
    return html`<h1 data-creation-title-label title=${name}>${name}</h1>
      <span class="line" data-creation-name-actions>${button('rename-creation', '编辑创作名称', 'pencil')}</span>`
  return html`<input data-creation-title maxlength="60" aria-label="创作名称" placeholder=${UNNAMED} .value=${live(renameValue)}
      @input=${typeName} @keydown=${nameKeys} @focusout=${leaveName}>
    <span class="line" data-creation-name-actions @focusout=${leaveName}>${button('save-creation-name', '保存创作名称', 'check')}${button('cancel-creation-name', '取消修改创作名称', 'x')}</span>`
}

const typeName = (event: Event) => {
  session().renameValue = (event.target as HTMLInputElement).value
}

function startRenaming() {
  const own = session()
  // A second call keeps what has been typed so far.
  if (!own.renaming) Object.assign(own, { renaming: true, renameValue: vocaretCreations.title(draft()) })
  // The input exists only after this drawing.
  render()
  const input = $<HTMLInputElement>('[data-creation-title]')
  input?.focus()
  input?.select()
}

/** What has been typed is the name, also of the works that went by the old one. */
function takeName(): void {
  const own = session()
  // Leaving the field can come after a save or cancel; without this the cleared value would name
  // the creation UNNAMED.
  if (!own.renaming) return
  const typed = own.renameValue.trim().slice(0, 60) || UNNAMED
  // Cleared before render, which removes the input and may set off leaveName again.
  Object.assign(own, { renaming: false, renameValue: '' })
  if (typed !== vocaretCreations.title(draft())) {
    draft().title = typed
    save()
    // Not awaited: the new title stands even if the works can't be renamed, and the failure shows
    // as a status.
    nameWorks(creator.creationId, vocaretCreations.title(draft())).catch((error: Error) => status(error.message))
  }
  render()
}

function endRenaming(keep: boolean) {
  if (keep) takeName()
  else {
    Object.assign(session(), { renaming: false, renameValue: '' })
    render()
  }
  // The input and its buttons are gone after the drawing, so the focus goes to the pencil.
  $('[data-creator="rename-creation"]')?.focus()
}

const nameKeys = endedByKey(endRenaming)
/**
 * Leaving takes the name without endRenaming, so the focus isn't pulled back from where the user
 * went.
 */
const leaveName = takenByLeaving(NAMING, takeName)

export const titleActions = {
  'rename-creation': startRenaming,
  'save-creation-name': () => endRenaming(true),
  'cancel-creation-name': () => endRenaming(false),
}
