import { all, isDisabled, only } from './elements.ts'

// A look at the page marks each control that is there exactly once. Every later step addresses it by its mark only.

export function mark(name: string, elements: HTMLElement[], value = 'true'): HTMLElement | undefined {
  for (const old of all(`[${name}="${value}"]`)) old.removeAttribute(name)
  const element = only(elements)
  element?.setAttribute(name, value)
  return element
}

export function clearMarks(names: readonly string[]): void {
  for (const name of names) for (const element of all(`[${name}]`)) element.removeAttribute(name)
}

export const marked = (name: string, value = 'true'): HTMLElement | undefined => only(all(`[${name}="${value}"]`))

/** Clicks the one control that there has to be. */
export function clickOnly(controls: HTMLElement[], changed: string): void {
  const control = only(controls)
  if (!control || isDisabled(control)) throw new Error(changed)
  control.click()
}
