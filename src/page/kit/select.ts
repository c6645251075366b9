/*
 * Puts a button and a drawn menu in front of a native select, which stays the holder of value,
 * options and state. `sync` copies the state of the list to the button; `openList` builds a menu
 * from the options, and a choice there is written back to the list and announced with a `change`
 * event. The button must stand directly behind its list, since each finds the other as a sibling.
 * One module variable remembers what the open menu was made from, so that `sync` can tell whether
 * it is out of date.
 */
import { render as draw, html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { data, drawn } from './html.ts'
import { icon } from './icon-runtime.ts'
import { openedPopup, openPopup, placeList } from './popup.ts'
import { nextItem, typeAhead } from './roving.ts'

// A native list keeps the value and sends the events; what the user sees and presses is a button beside it.

export interface Choice {
  id: string
  name: string
  disabled?: boolean
  picture?: string // stands before the name
}

/** The entries of a list, with the chosen one marked. */
export const options = (choices: Iterable<Choice>, chosen?: string) =>
  Array.from(
    choices,
    ({ id, name, disabled = false, picture }) =>
      html`<option value=${id} ?disabled=${disabled} .selected=${live(id === chosen)} ${data(picture ? { picture } : {})}>${name}</option>`,
  )

/** `select(html`<select name="voice">${options(voices, voice)}</select>`)` inside a labelled field. */
export const select = (list: TemplateResult | HTMLSelectElement) => html`${list}<button type="button"
  class="select-trigger" role="combobox" aria-autocomplete="none" aria-haspopup="listbox" aria-expanded="false"
  @click=${press} @keydown=${openByKey} ${drawn(sync)}><span class="select-value"></span>${icon('chevron-down', 'select-chevron')}</button>`

const listOf = (trigger: Element) => trigger.previousElementSibling as HTMLSelectElement

/**
 * Undefined means that the element has no such button behind it, so callers can pass in any field.
 */
export const triggerOf = (list: Element) => {
  const next = list.nextElementSibling
  return next?.classList.contains('select-trigger') ? (next as HTMLButtonElement) : undefined
}

/** The name that a field goes by, for the control that stands in its place. */
export function fieldName(field: HTMLInputElement | HTMLSelectElement): string {
  // Sources are tried in order and the first that is not blank wins. The fixed text at the end
  // means there is always a result.
  const referenced = field.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  return [
    field.ariaLabel,
    referenced
      .map(id => document.getElementById(id)?.textContent?.trim())
      .filter(Boolean)
      .join(' '),
    Array.from(field.labels ?? [], labelText)
      .filter(Boolean)
      .join(' '),
    field.title,
    '选择选项',
  ]
    .map(name => name?.trim())
    .find(name => name)!
}

const NOT_LABEL = 'select, input, textarea, button, option, small'

/**
 * Walks down the label and skips controls and small notes. A label with the text "Voice", a
 * `small` holding "3" and the select itself gives "Voice", without the count and the option texts.
 */
const labelText = (part: Node): string =>
  part instanceof Element && part.matches(NOT_LABEL)
    ? ''
    : part.nodeType === Node.TEXT_NODE
      ? part.textContent!.replace(/\s+/g, ' ').trim()
      : Array.from(part.childNodes, labelText).filter(Boolean).join(' ')

const pictureOf = (option?: HTMLOptionElement) =>
  option?.dataset.picture ? html`<img src=${option.dataset.picture} alt="">` : ''

const amount = (count: number) => `已选 ${count} 份素材`

/** Shows on the button what the list holds. */
export function sync(trigger: HTMLElement) {
  const list = listOf(trigger)
  const chosen = [...list.selectedOptions]
  // A list with no options, or with disabled ones only, disables the button as well.
  const usable = [...list.options].some(option => !option.disabled)
  const text = list.multiple
    ? chosen.length
      ? amount(chosen.length)
      : '选择候选素材'
    : (chosen[0]?.text ?? '暂无可选项')
  // The menu's rows belong to the options it was opened with. If those have changed, it is closed
  // rather than left showing old ones.
  if (openedPopup()?.anchor === trigger && contentOf(list) !== shown) openedPopup()!.close()
  draw(html`${pictureOf(chosen[0])}${text}`, trigger.querySelector<HTMLElement>('.select-value')!)
  trigger.title = chosen.map(option => option.text).join('、')
  trigger.ariaLabel = fieldName(list)
  trigger.ariaInvalid = list.ariaInvalid ?? 'false'
  ;(trigger as HTMLButtonElement).disabled = list.disabled || !usable
  if (list.id) trigger.id = `${list.id}-trigger`
}

/** What the open list was made from: a redrawing that changes none of it leaves the list open. */
let shown = ''
/**
 * `innerHTML` holds attributes, not the selected state that a user's choice changes. Ticking
 * options in a multiple list therefore does not count as a change, and the menu stays open.
 */
const contentOf = (list: HTMLSelectElement) => `${list.disabled} ${list.innerHTML}`

const pageIsBusy = () => document.querySelector('#status[aria-busy]') !== null

function press(event: Event) {
  event.preventDefault()
  event.stopPropagation()
  const trigger = event.currentTarget as HTMLButtonElement
  if (openedPopup()?.anchor === trigger) openedPopup()!.close()
  else openList(trigger)
}

function openByKey(event: KeyboardEvent) {
  // Enter and Space need no case here: on a button the browser turns them into a click, which
  // reaches `press`.
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  event.preventDefault()
  openList(event.currentTarget as HTMLButtonElement, event.key === 'ArrowUp')
}

let lists = 0

function openList(trigger: HTMLButtonElement, atEnd = false) {
  if (pageIsBusy() || trigger.disabled) return
  const list = listOf(trigger)
  const several = list.multiple
  const menu = document.createElement('div')
  // The counter gives each menu its own id; the row ids are built from it and
  // `aria-activedescendant` points to them.
  menu.id = `kesto-select-${++lists}`
  menu.className = 'select-menu'
  menu.role = 'listbox'
  menu.ariaLabel = trigger.ariaLabel
  if (several) menu.ariaMultiSelectable = 'true'
  trigger.setAttribute('aria-controls', menu.id)

  const mark = several ? 'option-check' : 'option-tick'
  // Drawing again into the same menu updates the existing rows instead of replacing them, so the
  // focus and the `rows` collected below stay valid after a tick.
  const drawRows = () =>
    draw(
      Array.from(
        list.options,
        (option, index) => html`<div class="select-option" role="option" tabindex="-1" id="${menu.id}-${index}"
          aria-selected=${option.selected} aria-disabled=${option.disabled} title=${option.text}
          @click=${(event: Event) => choose(event, option)}><span class=${mark}>${option.selected ? icon('check') : ''}</span>${pictureOf(option)}${option.text}</div>`,
      ),
      menu,
    )

  const choose = (event: Event, option: HTMLOptionElement) => {
    event.stopPropagation()
    // Checked again for each choice, because the page may have become busy while the menu was
    // open.
    if (option.disabled || pageIsBusy()) return
    if (several) {
      option.selected = !option.selected
      drawRows()
      draw(amount(list.selectedOptions.length), trigger.querySelector<HTMLElement>('.select-value')!)
      trigger.title = Array.from(list.selectedOptions, ({ text }) => text).join('、')
    } else {
      list.value = option.value
      // Closed before `sync`, which then finds no open popup for this button to compare.
      popup.close(true)
      sync(trigger)
    }
    // Setting a value or a selection from code sends no event, so it is sent by hand, after the
    // list holds the new state that listeners will read.
    list.dispatchEvent(new Event('change', { bubbles: true }))
  }

  drawRows()
  shown = contentOf(list)
  const popup = openPopup(trigger, menu, {
    place: (anchor, _, window) => placeList(anchor, window),
    closed: () => trigger.removeAttribute('aria-activedescendant'),
  })
  // Only usable rows are collected, so arrows, Home, End and typing pass over disabled ones.
  // Positions below count within `rows`, not within the list's options.
  const rows = [...menu.querySelectorAll<HTMLElement>('[aria-disabled="false"]')]
  const focus = (index: number | undefined) => {
    // No target becomes -1, which finds no row, and the focus stays where it is.
    const row = rows[index ?? -1]
    if (!row) return
    row.focus({ preventScroll: true })
    row.scrollIntoView({ block: 'nearest' })
    trigger.setAttribute('aria-activedescendant', row.id)
  }
  const search = typeAhead()
  menu.addEventListener('keydown', event => {
    const at = rows.indexOf(document.activeElement as HTMLElement)
    const next = nextItem(event.key, at, rows.length)
    // Only single characters start a search: "a" counts as one, "Shift" as five. Characters
    // pressed with Ctrl, Meta or Alt are left to the browser.
    const plain = !event.ctrlKey && !event.metaKey && !event.altKey
    if (event.key === 'Tab') return popup.close(true) // the key then moves on from the button
    if (next !== undefined) focus(next)
    else if (event.key === 'Enter' || event.key === ' ') rows[at]?.click()
    else if (plain && [...event.key].length === 1)
      focus(
        search(
          event.key,
          rows.map(row => row.textContent!),
          at,
        ),
      )
    else return
    // Reached only by keys that were handled; it keeps arrows and Space from scrolling as well.
    event.preventDefault()
  })
  const chosen = rows.findIndex(row => row.ariaSelected === 'true')
  // With nothing chosen, `findIndex` gives -1 and the first usable row gets the focus.
  focus(atEnd ? rows.length - 1 : Math.max(0, chosen))
}
