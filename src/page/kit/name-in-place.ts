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
  return ({ target, relatedTarget }: FocusEvent) => {
    if (document.hasFocus() && isAtIt(target) && !isAtIt(relatedTarget)) take()
  }
}
