import { openedPopup, placeBeside, topLayer } from './popup.ts'

// `data-help` is the text of a help button, shown by pointer, keyboard or press.
// `data-hint` is what a control with an action of its own says before it is pressed.

const triggerAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-help], [data-hint]') : null

let shown: { trigger: HTMLElement; tip: HTMLElement } | undefined

function hide() {
  if (!shown) return
  const { trigger, tip } = shown
  shown = undefined
  tip.remove()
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
  tip.textContent = trigger.dataset.hint ?? trigger.dataset.help!
  topLayer(trigger).append(tip)
  tip.showPopover()
  const place = placeBeside(
    trigger.getBoundingClientRect(),
    tip.getBoundingClientRect(),
    { width: innerWidth, height: innerHeight },
    { gap: 8, edge: 12, room: 20 },
  )
  Object.assign(tip.style, { position: 'fixed', inset: `${place.top}px auto auto ${place.left}px` })
  trigger.setAttribute('aria-describedby', tip.id)
  if (trigger.dataset.help) trigger.ariaExpanded = 'true'
  shown = { trigger, tip }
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
    if (shown && triggerAt(event.target) === shown.trigger && !shown.trigger.contains(event.relatedTarget as Node))
      hide()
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
  for (const type of ['scroll', 'close', 'resize']) addEventListener(type, hide, true)
}
