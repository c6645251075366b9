import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { inlineStyle, type Step } from './document.ts'
import type { Box, Size } from './geometry.ts'
import { drawing, type Element, element, icon } from './markup.ts'
import { flowing, largestSize, lineCount } from './typography.ts'

// Scenes that are a flow, a hub with its branches, or milestones: nodes joined by lines along which a signal travels.

type Point = { x: number; y: number }

const KINDS = ['process', 'network', 'timeline']

/** Is a scene drawn here? Texts that would get too small in their nodes are better off in a list. */
export const supported = (scene: StoryboardScene, room: Size, unit: number): boolean =>
  KINDS.includes(scene.type) && scene.items.length >= 2 && diagramOf(scene, room, unit).text > SMALLEST * unit

interface Diagram {
  area: Size
  heading: number // type sizes
  text: number
  nodes: Box[]
  upright: boolean // a node's number stands over its text
  hub?: Box
  edges: { from: Point; to: Point; node: number }[] // each belongs to the node that it leads to
}

/** Centres of the nodes in hundredths of a roomy area, in the order of the items. */
const PLACES: Record<string, Point[]> = {
  network2: points(50, 20, 50, 80),
  network3: points(26, 20, 74, 20, 50, 80),
  network4: points(26, 20, 74, 20, 26, 80, 74, 80),
  process4: points(26, 24, 74, 24, 74, 76, 26, 76), // round the square
}

function points(...numbers: number[]): Point[] {
  return Array.from({ length: numbers.length / 2 }, (_, k) => ({ x: numbers[2 * k]!, y: numbers[2 * k + 1]! }))
}

const SMALLEST = 3
const PAD = 4.6
const GAP = 2.8
const HUB = 11

/** One geometry for the markup and the motion of a scene, so that signals follow the drawn lines. */
export function diagramOf(scene: StoryboardScene, room: Size, unit: number): Diagram {
  const { type, items } = scene
  const width = room.width - 2 * PAD * unit
  const heading = largestSize(7 * unit, 3.4 * unit, size => {
    return lineCount(scene.heading, width / size) <= (size > 5 * unit ? 1 : 2)
  })
  const headingHeight = lineCount(scene.heading, width / heading) * heading * 1.25
  const area = { width, height: Math.max(12 * unit, room.height - (2 * PAD + GAP) * unit - headingHeight) }
  const roomy = area.height > 0.75 * width
  const places = PLACES[type + items.length]
  const upright = !roomy || !!places
  const count = items.length
  const { nodes, hub } = !roomy
    ? sideBySide(type, count, area, unit)
    : places
      ? spread(places, type, area, unit)
      : { nodes: stacked(count, area, unit) }
  const fits = (size: number) =>
    items.every((text, k) => {
      const { width, height } = nodes[k]!
      const lines = lineCount(text, (width - 3 * unit) / size - (upright ? 0 : 2))
      return (lines * 1.3 + (upright ? 1.3 : 0)) * size <= height - 2.4 * unit && (size < 4.6 * unit || lines <= 2)
    })
  const edges = nodes.flatMap((node, k) => {
    if (hub && !roomy) return [{ from: middle(hub, 1), to: middle(node, 0), node: k }]
    const before = hub ?? nodes[k - 1]
    return before ? [{ ...between(before, node), node: k }] : []
  })
  return { area, heading, text: largestSize(5.4 * unit, SMALLEST * unit, fits), nodes, upright, hub, edges }
}

type Places = Pick<Diagram, 'nodes' | 'hub'>

const around = ({ x, y }: Point, { width, height }: Size): Box => ({
  left: x - width / 2,
  top: y - height / 2,
  width,
  height,
})

function spread(places: Point[], type: string, { width, height }: Size, unit: number): Places {
  const size = { width: 0.44 * width, height: 0.34 * height }
  const nodes = places.map(({ x, y }) => around({ x: (x * width) / 100, y: (y * height) / 100 }, size))
  const hub = around({ x: width / 2, y: height / 2 }, { width: HUB * unit, height: HUB * unit })
  return type === 'network' ? { nodes, hub } : { nodes }
}

/** One below the other, as wide as the area. */
function stacked(count: number, { width, height }: Size, unit: number): Box[] {
  const size = { width, height: Math.min(18 * unit, height / count - 4 * unit) }
  const step = Math.min(height / count, size.height + 7 * unit)
  return Array.from({ length: count }, (_, k) =>
    around({ x: width / 2, y: height / 2 + (k - (count - 1) / 2) * step }, size),
  )
}

/** A row of nodes; a hub stands over it. */
function sideBySide(type: string, count: number, { width, height }: Size, unit: number): Places {
  const network = type === 'network'
  const hubSize = Math.min(HUB * unit, 0.3 * height)
  const free = network ? height - hubSize - 5 * unit : height
  const size = { width: width / count - 4 * unit, height: Math.min(free, 34 * unit) }
  const y = network ? height - size.height / 2 : height / 2
  const nodes = Array.from({ length: count }, (_, k) => around({ x: (width * (k + 0.5)) / count, y }, size))
  const hub = around(
    { x: width / 2, y: y - size.height / 2 - 5 * unit - hubSize / 2 },
    { width: hubSize, height: hubSize },
  )
  return network ? { nodes, hub } : { nodes }
}

/** The middle of a box's upper (0) or lower (1) edge. */
const middle = ({ left, top, width, height }: Box, edge: 0 | 1): Point => ({
  x: Math.round(left + width / 2),
  y: Math.round(top + edge * height),
})

/** The part of the line between the middles of two boxes that lies outside of both. */
function between(a: Box, b: Box): { from: Point; to: Point } {
  const [x, y] = [a.left + a.width / 2, a.top + a.height / 2]
  const [dx, dy] = [b.left + b.width / 2 - x, b.top + b.height / 2 - y]
  const reach = ({ width, height }: Size) => Math.min(width / 2 / Math.abs(dx), height / 2 / Math.abs(dy))
  const at = (share: number) => ({ x: Math.round(x + dx * share), y: Math.round(y + dy * share) })
  return { from: at(reach(a)), to: at(1 - reach(b)) }
}

const hubIcon = icon('M12 9a3 3 0 1 0 0 6a3 3 0 1 0 0-6M12 9V4M12 20v-5M9 12H4M20 12h-5')

export function content(scene: StoryboardScene, room: Size, unit: number): Element {
  const { area, heading, text, nodes, upright, hub, edges } = diagramOf(scene, room, unit)
  const lines = edges.map(({ from, to }) => [
    element('path', { class: 'diagram-path', d: `M${from.x} ${from.y}L${to.x} ${to.y}`, pathLength: 1 }),
    element('circle', { class: 'diagram-signal', r: Math.round(unit), cx: from.x, cy: from.y }),
  ])
  const boxes = scene.items.map((item, k) => {
    const index = element('span', { class: 'diagram-index' }, `0${k + 1}`)
    return element(
      'div',
      { class: `diagram-node${upright ? ' upright' : ''}`, 'data-node': k, style: inlineStyle(nodes[k]!) },
      index,
      element('strong', { 'data-story-text': '' }, flowing(item)),
    )
  })
  return element(
    'div',
    { class: 'story-card story-diagram' },
    element('div', { class: 'story-heading', style: `font-size:${heading.toFixed(2)}px` }, flowing(scene.heading)),
    element(
      'div',
      {
        class: `motion-diagram diagram-${scene.type}`,
        style: `width:${Math.round(area.width)}px;height:${Math.round(area.height)}px;font-size:${text.toFixed(2)}px`,
      },
      drawing(area.width, area.height, { class: 'diagram-lines' }, lines),
      hub && element('div', { class: 'diagram-hub', style: inlineStyle(hub) }, hubIcon),
      boxes,
    ),
  )
}

export function animate(scene: StoryboardScene, id: string, room: Size, unit: number): Step[] {
  const { start, end, items, itemStarts } = scene
  const { edges } = diagramOf(scene, room, unit)
  const pace = Math.min(0.85, (end - start - 0.6) / (items.length + 1))
  const begin = start + 0.15
  const steps: Step[] = [
    {
      target: `#${id} .story-heading`,
      from: { opacity: 0, y: 1.1 * unit },
      to: { opacity: 1, y: 0 },
      at: begin,
      duration: 0.4,
    },
  ]
  if (scene.type === 'network')
    steps.push({
      target: `#${id} .diagram-hub`,
      from: { opacity: 0, scale: 0.6 },
      to: { opacity: 1, scale: 1 },
      at: begin,
      duration: 0.5,
      ease: 'power4.out',
    })
  for (const k of items.keys()) {
    const at = itemStarts[k] ?? begin + 0.15 + k * pace
    steps.push({
      target: `#${id} [data-node="${k}"]`,
      from: { opacity: 0, scale: 0.94 },
      to: { opacity: 1, scale: 1 },
      at,
      duration: Math.min(0.5, pace, end - at),
      ease: 'power4.out',
    })
  }
  for (const [e, { from, to, node }] of edges.entries()) {
    const at = itemStarts[node] ?? begin + 0.3 + e * pace
    const duration = Math.min(0.75, pace, end - at)
    const signal = `#${id} circle:nth-of-type(${e + 1})`
    steps.push(
      {
        target: `#${id} .diagram-path:nth-of-type(${e + 1})`,
        from: { strokeDashoffset: 1 },
        to: { strokeDashoffset: 0 },
        at,
        duration,
        ease: 'power2.inOut',
      },
      {
        target: signal,
        from: { opacity: 0, x: 0, y: 0 },
        to: { opacity: 1, x: to.x - from.x, y: to.y - from.y },
        at,
        duration,
        ease: 'none',
      },
      { target: signal, to: { opacity: 0 }, at: at + duration, duration: 0.15 },
    )
  }
  return steps
}

export const css = `
.story-diagram{display:block;padding:calc(${PAD}*var(--u))}
.motion-diagram{position:relative;margin-top:calc(${GAP}*var(--u))}
.diagram-lines{position:absolute;left:0;top:0;width:100%;height:100%;overflow:visible;color:var(--accent)}
.diagram-path{fill:none;stroke:currentColor;stroke-width:calc(.5*var(--u));stroke-dasharray:1}
.diagram-signal{fill:currentColor;opacity:0}
.diagram-node{position:absolute;display:flex;align-items:center;gap:.8em;padding:calc(1.2*var(--u)) calc(1.5*var(--u));background:var(--background);border-radius:calc(.7*var(--radius))}
.upright{flex-direction:column;justify-content:center;gap:.2em;text-align:center}
.diagram-node strong{font-weight:600;line-height:1.3;text-wrap:balance}
.diagram-index{flex:none;white-space:nowrap;font-size:.8em;line-height:1.2;font-weight:700;color:var(--accent)}
.diagram-hub{position:absolute;display:flex;align-items:center;justify-content:center;border-radius:50%;background:var(--accent);color:var(--background)}
.diagram-hub .icon{width:62%;height:62%}`
