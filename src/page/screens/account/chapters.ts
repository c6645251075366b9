import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { render } from '../../frame/render.ts'
import { $ } from '../../kit/html.ts'
import { tabs } from '../../kit/ui-components.ts'

// One long page in chapters. The tabs above it tell which one is read, and lead to the others.

export interface Chapter {
  id: string
  name: string
  view: () => TemplateResult
}

const place = {
  id: 'profile',
  /** How far its top has been scrolled past. */
  offset: 0,
  /** The user has asked for this chapter and not moved the page since: it stays the current one wherever the page ends. */
  asked: true,
}

export const currentChapter = (): string => place.id

const NEAR = 28 // px above a chapter where it already counts as read
const END = 3

/** Which chapter is read: the last one that begins at the top of the page or above it, at its very end the last of all. */
export function chapterAt(tops: number[], scrolled: number, range: number): number {
  if (scrolled > 0 && scrolled >= range - END) return tops.length - 1
  return Math.max(
    0,
    tops.findLastIndex(top => top <= scrolled + NEAR),
  )
}

const sectionsOf = (panel: HTMLElement) => [...panel.children] as HTMLElement[]

function follow(): void {
  const panel = $('.chapters')
  if (!panel || place.asked) return
  const sections = sectionsOf(panel)
  const tops = sections.map(({ offsetTop }) => offsetTop)
  const at = chapterAt(tops, panel.scrollTop, panel.scrollHeight - panel.clientHeight)
  const { id } = sections[at]!
  const isOther = id !== place.id
  Object.assign(place, { id, offset: panel.scrollTop - tops[at]! })
  if (isOther) render()
}

/** Brings a chapter to the top of the page. */
export function openChapter(id: string): void {
  Object.assign(place, { id, offset: 0, asked: true })
  render()
  const [panel, section] = [$('.chapters'), document.getElementById(id)]
  if (!panel || !section) return
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
  panel.scrollTo({ top: section.offsetTop, behavior: isStill ? 'instant' : 'smooth' })
}

/** Goes to where the page was left. */
function restore(): void {
  const panel = $('.chapters')
  if (!panel) return
  const section = document.getElementById(place.id) ?? sectionsOf(panel)[0]!
  panel.scrollTop = section.offsetTop + place.offset
}

let shown: HTMLElement | null = null

/** After every drawing. */
export function keepChapter(): void {
  const panel = $('.chapters')
  const isNew = panel !== shown
  shown = panel
  if (isNew) restore()
  else follow()
}

const SCROLLING = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ']

function takeOver(event: Event): void {
  const { target, currentTarget } = event
  if (event instanceof KeyboardEvent) {
    const isTyping = (target as Element).matches('input, textarea, select, [role="combobox"]')
    if (isTyping || !SCROLLING.includes(event.key)) return
  }
  if (event.type === 'pointerdown' && target !== currentTarget) return // only the scroll bar
  place.asked = false
}

export const renderChapters = (name: string, chapters: Chapter[]): TemplateResult => html`${tabs({
  name,
  items: chapters,
  chosen: place.id,
  choose: openChapter,
})}<div class="chapters scroll" @scroll=${follow} @wheel=${takeOver} @touchstart=${takeOver} @keydown=${takeOver}
    @pointerdown=${takeOver}>${repeat(
      chapters,
      ({ id }) => id,
      ({ id, name, view }) => html`<section id=${id} aria-label=${name}>${view()}</section>`,
    )}</div>`

/** In a window of another size the chapter that was asked for lies elsewhere. */
export const startChapters = () => addEventListener('resize', () => (place.asked ? restore() : follow()))
