// Markup as data: a string is always text, so nothing that a user or a model wrote can become an element.

export interface Element {
  tag: string
  attributes: Record<string, string | number | undefined>
  content: Content[]
}
export type Content = string | Element | undefined | Content[]

export const element = (tag: string, attributes: Element['attributes'] = {}, ...content: Content[]): Element => ({
  tag,
  attributes,
  content,
})

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
// biome-ignore lint/suspicious/noShadowRestrictedNames: nobody needs the global one
export const escape = (value: unknown): string => String(value).replace(/[&<>"']/g, char => ENTITIES[char]!)

const VOID = new Set(['img', 'br'])

export function toHTML(content: Content): string {
  if (content === undefined) return ''
  if (typeof content === 'string') return escape(content)
  if (Array.isArray(content)) return content.map(toHTML).join('')
  const { tag, attributes } = content
  const written = Object.entries(attributes).map(([name, value]) =>
    value === undefined ? '' : ` ${name}="${escape(value)}"`,
  )
  return `<${tag}${written.join('')}>${VOID.has(tag) ? '' : `${toHTML(content.content)}</${tag}>`}`
}

/** Lines drawn over a box of that many pixels. */
export const drawing = (width: number, height: number, attributes: Element['attributes'], ...shapes: Content[]) =>
  element(
    'svg',
    { viewBox: `0 0 ${Math.round(width)} ${Math.round(height)}`, 'aria-hidden': 'true', ...attributes },
    shapes,
  )
