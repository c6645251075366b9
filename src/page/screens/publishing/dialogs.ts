import { html, nothing } from 'lit-html'
import { type Content, type DialogOptions, redraw, vcModal } from '../../kit/dialog.ts'
import { status } from '../../kit/notice.ts'
import type { Scope } from '../../kit/scope.ts'
import { working } from '../../kit/working.ts'
import { session } from './scope.ts'

// Dialogs that show what the store holds.

const open = new Set<HTMLDialogElement>()

interface Options extends DialogOptions {
  /** The dialog closes when this is left; the session unless said. */
  scope?: Scope
}

/** Is drawn again whenever the page is. */
export function openDialog(
  title: string | (() => string),
  content: Content,
  actions?: Content | typeof nothing,
  { scope = session, closed, ...options }: Options = {},
): HTMLDialogElement {
  const { signal } = scope
  const close = () => dialog.close()
  const dialog = vcModal(title, content, actions, {
    ...options,
    closed() {
      open.delete(dialog)
      signal.removeEventListener('abort', close)
      closed?.()
    },
  })
  open.add(dialog)
  signal.addEventListener('abort', close)
  return dialog
}

/** After every drawing. */
export function redrawDialogs(): void {
  for (const dialog of open) redraw(dialog)
}

interface Way {
  name: string
  kind?: 'primary' | 'danger'
  run: () => Promise<unknown>
}

/** Asks before something is done and stays until it is: after a failure there is another try. */
export function askToDo(title: string, text: string, cancel: string, ways: Way[]): HTMLDialogElement {
  const work = working(() => dialog, { holds: true })
  const take = async ({ run }: Way) => {
    if (await work.run(run)) dialog.close()
    else if (dialog.open) status(work.error)
  }
  const dialog = openDialog(
    title,
    html`<p>${text}</p>`,
    () =>
      html`<button type="button" class="plain" data-vc-close ?disabled=${!!work.now}>${cancel}</button>${ways.map(
        way =>
          html`<button type="button" class=${way.kind ?? nothing} ?disabled=${!!work.now} @click=${() => take(way)}>${way.name}</button>`,
      )}`,
  )
  return dialog
}
