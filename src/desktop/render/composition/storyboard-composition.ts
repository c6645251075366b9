import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { Step } from './document.ts'
import type { Size } from './geometry.ts'
import { type Content, type Element, element, icon } from './markup.ts'
import * as diagrams from './motion-diagrams.ts'
import { flowing, largestSize, lineCount, textWidth, worded } from './typography.ts'

// One scene that explains in words: a heading over a list, or a diagram where the content is a flow.

/** Sizes in the type size of an item; the style sheet and the choice of that size both use them. */
const CARD = { padX: 1.2, padY: 1.1, gap: 0.75 }
const ITEM = { padX: 0.75, padY: 0.6, gap: 0.55, line: 1.4, marker: 1.6 }
const LEAD_LINE = 1.15
const SMALLEST = 2
const WHOLE = 99 // lines: nothing is cut
const PLAIN_ITEM = { ...ITEM, padX: 0, padY: 0.15 }

interface Look {
  heading: number
  item: typeof ITEM
  marker?: (k: number) => Content
  lead?: number // the size of a first item that stands out
}

const check = icon('M21.8 10A10 10 0 1 1 17 3.3M9 11l3 3L22 4')
const LOOKS: Record<string, Look> = {
  process: { heading: 1.6, item: ITEM, marker: k => `0${k + 1}` },
  features: { heading: 1.6, item: ITEM, marker: () => check },
  comparison: { heading: 1.6, item: ITEM, marker: k => 'AB'[k] },
  price: { heading: 1.2, item: PLAIN_ITEM, lead: 2.4 },
  statement: { heading: 2, item: PLAIN_ITEM },
  closing: { heading: 1.9, item: PLAIN_ITEM },
}
function lookOf({ type, items }: StoryboardScene): Look {
  const look = LOOKS[type] ?? { heading: 1.6, item: ITEM }
  return look.lead && textWidth(items[0]!) > 9 ? { ...look, lead: 1.4 } : look
}

export interface Arrangement {
  size: number
  columns: number
  lines: number // that a text may take; what is longer ends in dots
}

/** The height of a scene in pixels, and the lines of its longest item. */
function measure(scene: StoryboardScene, width: number, { size, columns, lines: most }: Arrangement) {
  const { heading: headingSize, item, lead, marker } = lookOf(scene)
  const lines = (text: string, perLine: number) => Math.min(most, lineCount(text, perLine))
  const inner = width / size - 2 * CARD.padX
  const across = (inner - (columns - 1) * ITEM.gap) / columns - 2 * item.padX
  const heights = scene.items.map((text, k) => {
    if (lead && k === 0) return (lines(text, inner / lead) * lead * LEAD_LINE) / ITEM.line
    return lines(text, across - (marker?.(k) ? ITEM.marker : 0))
  })
  const rest = lead ? heights.slice(1) : heights
  const rows = Array.from({ length: Math.ceil(rest.length / columns) }, (_, row) =>
    Math.max(...rest.slice(row * columns, (row + 1) * columns)),
  )
  const list = [...(lead ? heights.slice(0, 1) : []), ...rows]
  const heading = lines(scene.heading, inner / headingSize) * headingSize * 1.25
  const body = list.reduce((sum, count) => sum + count * ITEM.line + 2 * item.padY + ITEM.gap, -ITEM.gap)
  return { height: size * (2 * CARD.padY + heading + CARD.gap + body), longest: Math.max(...rest, 0) }
}

/** The columns at which the scene's texts can be largest; the planned layout has the first word. */
export function arrange(scene: StoryboardScene, room: Size, unit: number): Arrangement {
  const planned = scene.layout === 'grid' || scene.layout === 'split' ? 2 : 1
  const most = Math.min(4, scene.items.length)
  const choices = [...new Set([Math.min(planned, most), 1, 2, 3, 4])].filter(columns => columns <= most)
  // Beyond what reads well anyway, size counts for little; a last row with gaps costs something.
  const well = 4.6 * unit
  const worth = ({ size, columns }: Arrangement) =>
    (Math.min(size, well) + 0.3 * Math.max(0, size - well)) * (scene.items.length % columns ? 0.9 : 1)
  const fits = (arrangement: Arrangement) => measure(scene, room.width, arrangement).height <= room.height
  const sized = (columns: number, lines: number): Arrangement => {
    // Type grows beyond that size only where it keeps every item on one line, and columns never get narrow.
    const size = largestSize(6.2 * unit, SMALLEST * unit, size => {
      const { longest } = measure(scene, room.width, { size, columns, lines })
      return fits({ size, columns, lines }) && (longest <= 1 || (size <= well && (columns === 1 || longest <= 2)))
    })
    return { size, columns, lines }
  }
  const whole = choices.map(columns => sized(columns, WHOLE)).reduce((a, b) => (worth(b) > 1.08 * worth(a) ? b : a))
  if (fits(whole)) return whole
  const columns = Math.min(2, most)
  return [2, 1].map(lines => sized(columns, lines)).find(fits) ?? { size: SMALLEST * unit, columns, lines: 1 }
}

/** Can the scene's texts be read at a glance in that room? */
export function legible(scene: StoryboardScene, room: Size, unit: number): boolean {
  if (diagrams.supported(scene, room, unit)) return true
  const { size, lines } = arrange(scene, room, unit)
  return size >= 3 * unit && lines === WHOLE
}

/** The scene's card within the room it has. */
export function content(scene: StoryboardScene, room: Size, unit: number): Element {
  if (diagrams.supported(scene, room, unit)) return diagrams.content(scene, room, unit)
  const { size, columns, lines } = arrange(scene, room, unit)
  const { marker, heading, lead } = lookOf(scene)
  const write = lines === WHOLE ? flowing : worded
  const items = scene.items.map((text, k) => {
    const mark = marker?.(k)
    return element(
      'div',
      { class: 'story-item' },
      mark && element('span', { class: 'story-marker' }, mark),
      element('strong', { style: lead && k === 0 ? `font-size:${lead}em` : undefined }, write(text)),
    )
  })
  return element(
    'div',
    { class: 'story-card', style: `font-size:${size.toFixed(2)}px${lines === WHOLE ? '' : `;--lines:${lines}`}` },
    element('div', { class: 'story-heading', style: `font-size:${heading}em` }, write(scene.heading)),
    element('div', { class: 'story-items', style: `grid-template-columns:repeat(${columns},1fr)` }, items),
  )
}

const ITEM_STARTS: Record<string, (unit: number) => Step['to']> = {
  reveal: () => ({ opacity: 0, clipPath: 'inset(0% 100% 0% 0%)' }),
  flow: unit => ({ opacity: 0, x: -5 * unit }),
  count: unit => ({ opacity: 0, scale: 0.8, y: 2 * unit }),
}
const rising = (unit: number) => ({ opacity: 0, y: 4 * unit })
const IN_PLACE = { opacity: 1, x: 0, y: 0, scale: 1, clipPath: 'inset(0% 0% 0% 0%)' }

/** Each item comes when it is spoken. */
export function animate(scene: StoryboardScene, id: string, room: Size, unit: number): Step[] {
  if (diagrams.supported(scene, room, unit)) return diagrams.animate(scene, id, room, unit)
  const { start, end, items, itemStarts, animation } = scene
  const length = end - start
  const build = Math.min(0.65, length / (items.length + 2))
  const stagger = Math.min(0.45, (length - 1) / (items.length + 2))
  const list = `#${id} .story-items`
  const from = (ITEM_STARTS[animation] ?? rising)(unit)
  const to = Object.fromEntries(Object.keys(from).map(name => [name, IN_PLACE[name as keyof typeof IN_PLACE]]))
  const steps: Step[] = [
    {
      target: `#${id} .story-heading`,
      from: { opacity: 0, y: 2.2 * unit },
      to: { opacity: 1, y: 0 },
      at: start + 0.1,
      duration: 0.55,
      ease: 'power4.out',
    },
    ...items.map((_, k): Step => {
      const at = itemStarts[k] ?? start + 0.35 + k * stagger
      const target = `${list}>:nth-child(${k + 1})`
      return { target, from, to, at, duration: Math.min(build, end - at), ease: 'power4.out' }
    }),
  ]
  if (animation === 'pulse') {
    const beat = { target: `${list}>*`, duration: 0.6, stagger: 0.16, ease: 'sine.inOut' } as const
    const at = start + Math.min(1.5, length / 3)
    steps.push({ ...beat, to: { scale: 1.025 }, at }, { ...beat, to: { scale: 1 }, at: at + 0.6 })
  }
  if (animation === 'drift')
    steps.push({ target: list, to: { y: -1.1 * unit }, at: start, duration: length, ease: 'sine.inOut' })
  return steps
}

export const css = `
.story-scene{position:absolute;display:flex;flex-direction:column;justify-content:center;z-index:2}
.story-card{display:flex;flex-direction:column;gap:${CARD.gap}em;padding:${CARD.padY}em ${CARD.padX}em;background:var(--panel);border-radius:var(--radius)}
.story-heading{line-height:1.25;font-weight:700;letter-spacing:-.01em;text-wrap:balance}
.story-items{display:grid;gap:${ITEM.gap}em}
.story-item{display:flex;align-items:center;min-width:0;padding:${ITEM.padY}em ${ITEM.padX}em;background:var(--background);border-radius:calc(.7*var(--radius))}
.story-item strong{font-weight:600;line-height:${ITEM.line}}
.story-marker{flex:none;width:${ITEM.marker}em;color:var(--accent);font-weight:700;line-height:1.2}
.story-marker .icon{display:block;width:1em;height:1em;stroke-width:2}
.story-statement .story-heading{color:var(--accent)}
:is(.story-price,.story-statement,.story-closing) .story-item{padding:${PLAIN_ITEM.padY}em 0;background:none}
.story-price .story-item:first-child{grid-column:1/-1;color:var(--accent)}
.story-price .story-item:first-child strong{line-height:${LEAD_LINE};letter-spacing:-.02em}
.story-card[style*=lines] :is(.story-heading,strong){display:-webkit-box;-webkit-box-orient:vertical;-webkit-line-clamp:var(--lines);overflow:hidden}
${diagrams.css}`
