// How page scripts look at a platform's page: as its user does, by what can be seen and read.

export const all = (selector: string, within: ParentNode = document): HTMLElement[] => [
  ...within.querySelectorAll<HTMLElement>(selector),
]

export function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0
}

export const visible = (selector: string, within?: ParentNode): HTMLElement[] => all(selector, within).filter(isVisible)

// biome-ignore lint/performance/useDomNodeTextContent: what is there unseen says nothing
export const textOf = (element: HTMLElement): string => (element.innerText || element.textContent || '').trim()

/** Without the unseen signs that editors put into their texts. */
export const plain = (text: string): string => text.replace(/[\u200b\ufeff]/g, '').trim()

export const normalized = (element: HTMLElement): string => textOf(element).replace(/\s+/g, ' ')

/** Those that hold no other one of them. */
export const innermost = <E extends Element>(elements: E[]): E[] =>
  elements.filter(element => !elements.some(other => other !== element && element.contains(other)))

/** The one element that qualifies; an ambiguous page is never acted on. */
export const only = <E>(elements: E[]): E | undefined => (elements.length === 1 ? elements[0] : undefined)

/** The element's parents, the nearest first, as long as they say no more than so much. */
export function surroundings(element: Element, levels: number, longest: number): HTMLElement[] {
  const found: HTMLElement[] = []
  for (let parent = element.parentElement; parent && found.length < levels; parent = parent.parentElement) {
    if (normalized(parent).length > longest) break
    found.push(parent)
  }
  return found
}

/** A name among the classes of an element, also where the page's build put its own signs around it. */
const hasToken = (element: Element, token: RegExp) => token.test(element.getAttribute('class') ?? '')
const CHOSEN = /(^|[\s_-])(checked|selected|active)($|[\s_-])/

export function isChosen(element: HTMLElement): boolean {
  const itself = (element as HTMLInputElement).checked === true || element.getAttribute('aria-checked') === 'true'
  const looks = element.dataset.state === 'checked' || hasToken(element, CHOSEN)
  return itself || looks || !!element.querySelector('input:checked, [aria-checked=true], [data-state=checked]')
}

export const isDisabled = (element: HTMLElement): boolean =>
  (element as HTMLButtonElement).disabled === true || element.getAttribute('aria-disabled') === 'true'

/** Sets a field's value the way the browser does, so that the page's own script takes notice. */
export function setValue(field: HTMLElement, value: string): boolean {
  const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set
  if (!setter) return false
  setter.call(field, value)
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  return true
}
