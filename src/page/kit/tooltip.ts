import { render as draw, html, nothing } from 'lit-html'
import { openedPopup, placeBeside, placeClear, topLayer } from './popup.ts'

// `data-help` is the text of a help button, shown by pointer, keyboard or press.
// `data-hint` is what a control with an action of its own says before it is pressed.
// Other buttons may say something that is only known when the pointer is there: `hintSources` are asked.

/** Lines about a button; none when there is nothing to say. */
export const hintSources: ((button: HTMLButtonElement) => string[])[] = []

/** It speaks for itself; what it is about need not be said. */
const ownText = ({ dataset }: HTMLElement) => dataset.hint ?? dataset.help

function linesOf(trigger: HTMLElement): string[] {
  const text = ownText(trigger)
  if (text) return [text]
  return trigger instanceof HTMLButtonElement ? hintSources.flatMap(source => source(trigger)) : []
}

function triggerAt(target: EventTarget | null): HTMLElement | null {
  if (!(target instanceof Element)) return null
  const trigger = target.closest<HTMLElement>('[data-help], [data-hint], button')
  return trigger && linesOf(trigger).length ? trigger : null
}

const REFRESH = 350

let shown: { trigger: HTMLElement; tip: HTMLElement; timer: ReturnType<typeof setInterval> } | undefined
/** Of the button whose tip is shown: the browser would show it as a second one. */
let title = ''

function hide() {
  if (!shown) return
  const { trigger, tip, timer } = shown
  shown = undefined
  clearInterval(timer)
  tip.remove()
  if (title) trigger.title ||= title
  title = ''
  trigger.removeAttribute('aria-describedby')
  if (trigger.dataset.help) trigger.ariaExpanded = 'false'
}

function show(trigger: HTMLElement) {
  if (shown?.trigger === trigger || openedPopup()) return
  hide()
  const tip = document.createElement('div')
  tip.id = 'tooltip'
  tip.role = 'tooltip'
  tip.popover = 'manual'
  ;({ title } = trigger)
  trigger.removeAttribute('title')
  topLayer(trigger).append(tip)
  tip.showPopover()
  trigger.setAttribute('aria-describedby', tip.id)
  if (trigger.dataset.help) trigger.ariaExpanded = 'true'
  let written = ''
  const write = () => {
    const lines = linesOf(trigger)
    const heading = ownText(trigger) ? '' : title || trigger.ariaLabel || trigger.textContent!.trim()
    const text = [heading, ...lines].join('\n')
    if (!lines.length || !trigger.checkVisibility()) return hide()
    if (text === written) return
    written = text
    draw(html`${heading ? html`<b>${heading}</b>` : nothing}${lines.map(line => html`<div>${line}</div>`)}`, tip)
    place(trigger, tip, !!heading)
  }
  shown = { trigger, tip, timer: setInterval(write, REFRESH) }
  write()
}

/** What a button says by the way must not cover the others; a text that was asked for stands below. */
function place(trigger: HTMLElement, tip: HTMLElement, clear: boolean) {
  const [anchor, popup] = [trigger.getBoundingClientRect(), tip.getBoundingClientRect()]
  const window = { width: innerWidth, height: innerHeight }
  const others = () =>
    [...document.querySelectorAll('button')]
      .filter(button => button !== trigger && button.checkVisibility())
      .map(button => button.getBoundingClientRect())
  const { left, top } = clear
    ? placeClear(anchor, popup, window, others())
    : placeBeside(anchor, popup, window, { gap: 8, edge: 12, room: 20 })
  Object.assign(tip.style, { position: 'fixed', inset: `${top}px auto auto ${left}px` })
}

/** The one tooltip of the page. */
export function startTooltip() {
  let byKeyboard = false
  addEventListener('pointerdown', () => (byKeyboard = false), true)
  addEventListener('pointerover', event => {
    const trigger = triggerAt(event.target)
    if (trigger) show(trigger)
  })
  addEventListener('pointerout', event => {
    if (shown?.trigger.contains(event.target as Node) && !shown.trigger.contains(event.relatedTarget as Node)) hide()
  })
  addEventListener('focusin', event => {
    const trigger = triggerAt(event.target)
    if (trigger && byKeyboard) show(trigger)
  })
  addEventListener('focusout', event => event.target === shown?.trigger && hide())
  addEventListener(
    'click',
    event => {
      const trigger = triggerAt(event.target)
      if (trigger?.dataset.help && !trigger.dataset.hint) {
        event.preventDefault()
        event.stopPropagation()
        show(trigger)
      } else if (!shown?.tip.contains(event.target as Node)) hide()
    },
    true,
  )
  addEventListener(
    'keydown',
    event => {
      byKeyboard ||= !(event.metaKey || event.ctrlKey || event.altKey)
      if (event.key !== 'Escape' || !shown) return
      event.preventDefault()
      event.stopPropagation()
      hide()
    },
    true,
  )
  for (const type of ['scroll', 'close']) addEventListener(type, hide, true)
  addEventListener('resize', hide) // of the window alone: a video that loads tells of its size by the same name
}
