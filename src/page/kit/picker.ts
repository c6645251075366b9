import { html, nothing, type TemplateResult } from 'lit-html'
import type { DirectiveResult } from 'lit-html/directive.js'
import { type Content, redraw, vcModal } from './dialog.ts'
import { drawn } from './html.ts'
import { nextItem } from './roving.ts'

interface PickerOptions<T> {
  title: string
  /** Names the list and its search box. */
  name: string
  placeholder: string
  /** What fits a text; without one, everything. It comes trimmed and in small letters. */
  find: (text: string) => T[]
  isChosen: (item: T) => boolean
  choose: (item: T) => void
  /** How an item looks; the button that chooses it carries `pick`. */
  row: (item: T, pick: DirectiveResult) => TemplateResult
  /** Said when nothing fits. */
  none: string
  above?: () => TemplateResult
  actions?: Content
  width?: string
  closed?: () => void
}

/** A dialog to choose one from many: typing searches, up and down move the highlight, Enter takes it. */
export function openPicker<T>(options: PickerOptions<T>): HTMLDialogElement {
  const {
    title,
    name,
    placeholder,
    find,
    isChosen,
    choose,
    row,
    none,
    above,
    actions,
    width = '720px',
    closed,
  } = options
  let items = find('')
  let active = Math.max(0, items.findIndex(isChosen))

  const take = (item: T) => {
    dialog.close()
    choose(item)
  }
  const highlight = (index: number) => {
    active = index
    redraw(dialog)
    dialog.querySelector('.is-active')?.scrollIntoView({ block: 'nearest' })
  }
  const search = (event: Event) => {
    if ((event as InputEvent).isComposing) return
    items = find((event.target as HTMLInputElement).value.trim().toLocaleLowerCase())
    highlight(0)
  }
  const keys = (event: KeyboardEvent) => {
    if (event.isComposing || event.key === 'Home' || event.key === 'End') return // they move in the text
    const next = nextItem(event.key, active, items.length)
    if (next !== undefined) highlight(next)
    else if (event.key === 'Enter' && items[active]) take(items[active])
    else if (event.key === 'Escape')
      dialog.close() // else the first one would only empty the field
    else return
    event.preventDefault()
  }
  const pick = (item: T, index: number) =>
    drawn(button => {
      button.id = `pick-${index}`
      button.ariaPressed = String(isChosen(item))
      button.classList.toggle('is-active', index === active)
      button.onclick = () => take(item)
    })

  const dialog = vcModal(
    title,
    () => html`${above?.() ?? nothing}<input type="search" placeholder=${placeholder} aria-label="搜索${name}" aria-controls="picks"
        aria-activedescendant="pick-${active}" @input=${search} @compositionend=${search} @keydown=${keys}>
      <div class="choices" id="picks" role="group" aria-label=${name}>${
        items.length ? items.map((item, index) => row(item, pick(item, index))) : html`<p class="ui-empty">${none}</p>`
      }</div>`,
    actions,
    { width, layout: 'picker', steady: true, closed },
  )
  dialog.querySelector<HTMLInputElement>('[type="search"]')!.focus()
  dialog.querySelector('.is-active')?.scrollIntoView({ block: 'nearest' })
  return dialog
}
