import { render as draw, html, nothing, type TemplateResult } from 'lit-html'
import { $ } from './html.ts'
import { icon } from './icon-runtime.ts'
import { raiseNotices } from './notice.ts'
import { topLayer } from './popup.ts'
import { enhanceUI } from './ui.ts'

export type Content = TemplateResult | (() => TemplateResult)

export interface DialogOptions {
  id?: string
  titleId?: string
  describedBy?: string
  closeId?: string
  closeLabel?: string
  width?: string // 480px unless said
  layout?: string // the class of the part between title and actions
  steady?: boolean // keeps its height when there is less to show
  /** Puts more into the top row than the title and the cross. */
  head?: (title: TemplateResult, closer: TemplateResult) => TemplateResult
  /** Asked before the user closes it by Escape, the cross or `data-vc-close`. */
  mayClose?: () => boolean | Promise<boolean>
  closed?: () => void
}

interface Live {
  draw: () => void
  busy: boolean
  asks: boolean
}

const dialogs = new WeakMap<HTMLDialogElement, Live>()
const usualHead = (title: TemplateResult, closer: TemplateResult) => html`${title}${closer}`
const drawnBy = (content: Content) => (typeof content === 'function' ? content() : content)

let count = 0

const closer = html`<button type="button" class="plain" data-vc-close>关闭</button>`

/**
 * Opens a modal dialog that goes when it closes. Its title has the focus first; a caller that wants another start
 * focuses it afterwards. What has `data-vc-close` closes it. Content given as a function is drawn again by `redraw`.
 */
export function vcModal(
  title: string | (() => string),
  content: Content,
  actions: Content | typeof nothing = closer,
  {
    id,
    describedBy,
    closeId,
    closeLabel = '关闭',
    width,
    layout = 'dialog-body',
    steady,
    head = usualHead,
    mayClose,
    closed,
    titleId,
  }: DialogOptions = {},
): HTMLDialogElement {
  const dialog = document.createElement('dialog')
  const opener = document.activeElement
  const heading = titleId ?? `vc-dialog-heading-${++count}`
  const live: Live = {
    busy: false,
    asks: !!mayClose,
    draw: () =>
      draw(
        html`<header>${head(
          html`<h2 id=${heading} class="dialog-initial-title" tabindex="-1" autofocus>${typeof title === 'function' ? title() : title}</h2>`,
          html`<button type="button" class="plain icon-only" id=${closeId ?? nothing} data-vc-close ?disabled=${live.busy}
              aria-label=${closeLabel} title=${closeLabel}>${icon('x')}</button>`,
        )}</header>
          <div class=${layout}>${drawnBy(content)}</div>
          ${actions === nothing ? nothing : html`<footer>${drawnBy(actions as Content)}</footer>`}`,
        dialog,
      ),
  }
  dialogs.set(dialog, live)
  const leave = async () => (await mayClose?.()) !== false && dialog.close()
  if (id) dialog.id = id
  if (width) dialog.style.setProperty('--dialog', width)
  dialog.setAttribute('aria-labelledby', heading)
  if (describedBy) dialog.setAttribute('aria-describedby', describedBy)

  dialog.addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLButtonElement>('[data-vc-close]')
    if (button?.closest('dialog') !== dialog) return
    event.stopPropagation()
    if (!button.disabled && button.ariaDisabled !== 'true') leave()
  })
  if (mayClose) {
    dialog.setAttribute('closedby', 'none') // a second Escape would go past `cancel`
    // On the window: the focus may be on a button that can't be pressed any more, and so nowhere.
    const byKey = (event: KeyboardEvent) => {
      if (!dialog.isConnected) return removeEventListener('keydown', byKey)
      const isMeant = event.key === 'Escape' && !event.defaultPrevented && !event.isComposing
      if (!isMeant || live.busy || topLayer() !== dialog) return
      event.preventDefault() // it would close the question as well
      leave()
    }
    addEventListener('keydown', byKey)
  }
  dialog.addEventListener('cancel', event => live.busy && event.target === dialog && event.preventDefault())
  dialog.addEventListener('close', event => {
    if (event.target !== dialog) return
    for (const media of dialog.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause()
    raiseNotices()
    dialog.remove()
    closed?.()
    focusBack(opener)
  })

  live.draw()
  document.body.append(dialog)
  dialog.showModal()
  raiseNotices()
  if (steady) dialog.style.minHeight = `min(${dialog.offsetHeight}px, 100vh - 48px)`
  enhanceUI()
  return dialog
}

/**
 * The browser gives the focus back to the element that had it; a redrawn button is found by its action, and by what it
 * acts on: the same button of something else would be pressed by mistake.
 */
function focusBack(opener: Element | null) {
  if (!(opener instanceof HTMLElement) || document.activeElement !== document.body) return
  const { creator, action, id } = opener.dataset
  const same = (name: string, value: string | undefined) =>
    value === undefined ? '' : `[data-${name}="${CSS.escape(value)}"]`
  const button = same('creator', creator) + same('action', action)
  const now = opener.isConnected ? opener : button && $(button + same('id', id))
  if (now) now.focus({ preventScroll: true })
}

export const redraw = (dialog: HTMLDialogElement) => dialogs.get(dialog)?.draw()

/** While something runs that must not be walked away from, neither Escape nor the cross closes the dialog. */
export function holdOpen(dialog: HTMLDialogElement, busy: boolean) {
  const live = dialogs.get(dialog)
  if (!live) return
  live.busy = busy
  if (!live.asks) dialog.setAttribute('closedby', busy ? 'none' : 'closerequest') // a second Escape goes past `cancel`
  dialog.ariaBusy = String(busy)
  live.draw()
}
