/**
 * A button that waits is disabled, which takes the focus from it. It gets the focus back when it can be pressed again,
 * unless the user has gone on meanwhile.
 */
export function startFocus() {
  let waiting: Element | null = null
  const look = () => {
    const { activeElement, body } = document
    if (activeElement?.matches(':disabled')) waiting = activeElement
    else if (activeElement === body && waiting?.isConnected && !waiting.matches(':disabled')) {
      ;(waiting as HTMLElement).focus({ preventScroll: true })
      waiting = null
    }
  }
  new MutationObserver(look).observe(document.body, { subtree: true, attributeFilter: ['disabled'] })
  const leave = () => {
    waiting = null
  }
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, leave, true)
}
