/*
 * Gives check boxes, sliders, lists, colour fields and tabs a common look and common keys. There
 * are two ways in: templates use `choice` and `filled` directly, while `enhanceUI` searches the
 * page for plain controls and wraps those not yet dressed. `startControls` adds listeners to the
 * window, so they also serve controls that are drawn later. State stays in the native elements;
 * the drawn parts are brought up to date from them.
 */
import { render as draw, html, type TemplateResult } from 'lit-html'
import { color, syncColor } from './color-picker.ts'
import { drawn } from './html.ts'
import { icon } from './icon-runtime.ts'
import { nextItem } from './roving.ts'
import { select, sync, triggerOf } from './select.ts'

const dot = html`<svg viewBox="0 0 24 24" aria-hidden="true"><circle cx="12" cy="12" r="6" fill="currentColor" /></svg>`

/** `choice(html`<input type="checkbox">`)`: a check box, radio button or switch in the application's look. */
export const choice = (input: TemplateResult | HTMLInputElement, kind: 'check' | 'radio' | 'switch' = 'check') =>
  html`<span class="kx-choice-control kx-choice-${kind}">${input}<span class="kx-choice-mark" aria-hidden="true">${kind === 'check' ? icon('check') : dot}</span></span>`

const kindOf = (input: HTMLInputElement) =>
  input.role === 'switch' ? 'switch' : input.type === 'radio' ? 'radio' : 'check'

/** Keeps the filled part of a slider at its value: `<input type="range" ${filled()}>`. */
export const filled = () => drawn(fill)

/** A slider counts in percent; one that ends at 2 or less is a factor, with 1 for 100%. */
export const percentOf = (value: number, max: number) => `${Math.round(max <= 2 ? value * 100 : value)}%`

/**
 * A missing `min` or `max` reads as an empty string and falls back to 0 or 100. A value of 0.5
 * between 0 and 2 fills 25%; an empty range fills nothing instead of dividing by zero.
 */
function fill(slider: HTMLInputElement) {
  const [value, low, high] = [slider.value, slider.min || 0, slider.max || 100].map(Number) as [number, number, number]
  fillTo(slider, high > low ? ((value - low) / (high - low)) * 100 : 0)
}

export const fillTo = (slider: HTMLElement, percent: number) =>
  slider.style.setProperty('--share', `${Math.min(100, Math.max(0, percent))}%`)

/** Puts a drawn control in the place of a plain one. */
function dress<E extends HTMLElement>(plain: E, control: (plain: E) => TemplateResult) {
  // The template takes the plain element itself in, which moves it out of the page. The comment
  // node keeps its position until the finished control can go there.
  const place = document.createComment('')
  const holder = document.createDocumentFragment()
  plain.replaceWith(place)
  draw(control(plain), holder)
  place.replaceWith(holder)
}

const watcher = () =>
  new MutationObserver(changes => {
    // A change may be reported on a text node inside an option, which has no `closest`, so its
    // parent is asked.
    const lists = changes.map(({ target }) =>
      (target instanceof Element ? target : target.parentElement)?.closest('select'),
    )
    // Filling a list with ten options gives several records for one list; the set reduces them to
    // one `sync`.
    for (const list of new Set(lists)) if (list && triggerOf(list)) sync(triggerOf(list)!)
  })
let watching: MutationObserver | undefined

/** Gives controls that did not come from this kit the same look and keys. Safe to call again at any time. */
export function enhanceUI() {
  // One observer serves all lists and is created on the first call.
  watching ??= watcher()
  for (const list of document.querySelectorAll('select')) {
    const trigger = triggerOf(list)
    // Already dressed, so only brought up to date. This also catches a value set from code, which
    // the observer does not report.
    if (trigger) sync(trigger)
    else if (!list.hidden && list.ariaHidden !== 'true') {
      dress(list, select)
      // `sync` writes to the button, which is outside the observed list, so it does not set off
      // the observer again.
      watching.observe(list, { attributes: true, childList: true, characterData: true, subtree: true })
    }
  }
  // Only the selected tab is a stop for the Tab key; the others are reached with the arrows.
  for (const tab of document.querySelectorAll<HTMLElement>('[role="tablist"] [role="tab"]'))
    tab.tabIndex = tab.ariaSelected === 'true' ? 0 : -1
  // The wrapper is the sign that an input is done. Without this check each call would wrap it once
  // more.
  for (const input of document.querySelectorAll<HTMLInputElement>(':is([type="checkbox"], [type="radio"])'))
    if (!input.closest('.kx-choice-control')) dress(input, plain => choice(plain, kindOf(plain)))
  for (const input of document.querySelectorAll<HTMLInputElement>('[type="color"]')) {
    const next = input.nextElementSibling
    if (next?.classList.contains('kx-color-trigger')) syncColor(next as HTMLElement)
    else dress(input, color)
  }
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

const isField = (target: unknown): target is Field =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement || target instanceof HTMLSelectElement

function mark(field: Field, invalid: boolean) {
  if (invalid) field.ariaInvalid = 'true'
  else field.removeAttribute('aria-invalid')
  // For a list the mark must also be on the button, the part that the user meets.
  const trigger = triggerOf(field)
  if (trigger) trigger.ariaInvalid = String(invalid)
}

function slide(slider: HTMLInputElement) {
  fill(slider)
  const output = slider.closest('label')?.querySelector('output')
  // Only a slider whose label holds an `output` gets its text changed, here and for screen
  // readers: 0.5 with a maximum of 2 reads 50%.
  if (output) output.value = slider.ariaValueText = percentOf(slider.valueAsNumber, Number(slider.max || 100))
}

function tabKeys(event: KeyboardEvent) {
  const tab = (event.target as Element).closest('[role="tab"]')
  const tabs = [...(tab?.closest('[role="tablist"]')?.querySelectorAll<HTMLButtonElement>('[role="tab"]') ?? [])]
  // Disabled tabs are left out before counting. With the middle one of three disabled, the right
  // arrow goes from the first to the third.
  const usable = tabs.filter(other => !other.disabled && other.ariaDisabled !== 'true')
  const at = usable.indexOf(tab as HTMLButtonElement)
  // A key pressed outside a tab gives -1 and is ignored, which matters because this listens to the
  // whole page.
  const next = at < 0 ? undefined : nextItem(event.key, at, usable.length, 'horizontal')
  if (next === undefined) return
  event.preventDefault()
  usable[next]!.focus()
  // The click runs the tab's own listener, so moving to a tab also chooses it.
  usable[next]!.click()
}

/** What every field, slider and tab of the page has in common. */
export function startControls() {
  // `invalid` does not bubble, so the window hears of it only while capturing.
  addEventListener('invalid', ({ target }) => isField(target) && mark(target, true), true)
  addEventListener('input', ({ target }) => {
    if (!isField(target) || target instanceof HTMLSelectElement) return
    // Typing can remove the mark but does not set it; that is left to the `invalid` event.
    if (target.validity.valid) mark(target, false)
    if (target.type === 'range') slide(target as HTMLInputElement)
  })
  // Also runs for the event that a choice in the drawn menu sends, as that one bubbles.
  addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement)) return
    if (target.validity.valid) mark(target, false)
    const trigger = triggerOf(target)
    if (trigger) sync(trigger)
  })
  // A press on a list's label reaches the list itself, which nobody sees.
  addEventListener('click', ({ target }) => target instanceof HTMLSelectElement && triggerOf(target)?.focus())
  addEventListener('keydown', tabKeys)
}
