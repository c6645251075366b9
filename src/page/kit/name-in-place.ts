// A name that is changed where it stands. Whoever goes on with something else has finished it: only Escape and the cross
// drop what was typed.

export const endedByKey = (end: (keep: boolean) => void) => (event: KeyboardEvent) => {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  event.preventDefault()
  event.stopPropagation()
  end(event.key === 'Enter')
}

/** `own` finds the field and its buttons. Another window in front ends nothing. */
export function takenByLeaving(own: string, take: () => void) {
  const isAtIt = (element: EventTarget | null) => element instanceof Element && !!element.closest(own)
  return ({ target, relatedTarget, isTrusted }: FocusEvent) => {
    if ((document.hasFocus() || !isTrusted) && isAtIt(target) && !isAtIt(relatedTarget)) take()
  }
}

/** Who closes the window leaves the field too, before anything is saved for the last time. */
export function startNames() {
  const leave = () => document.activeElement?.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
  addEventListener('beforeunload', leave, true)
}
