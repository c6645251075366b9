import type { Line } from '../../../shared/video/typesetting.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, leave, lettered, QUICK, spell, spells, takeOver } from './arrivals.ts'
import { type Block, type Drawn, inlineStyle, type Step } from './document.ts'
import type { Box } from './geometry.ts'
import type { Edge } from './grid.ts'
import { type Content, type Element, element } from './markup.ts'
import { setText, type Text, typeOf } from './set-text.ts'
import type { Stage } from './stage.ts'

// Strips as large as a part of the frame. Together they close over whatever stood there. Each is loud while it is said,
// over all that still waits, and calm from then on.

interface Sign {
  content: Content
  box: Box
  size: number
  above?: true // what it stands for, not beside it
}

export interface Face {
  panel?: Box // where its ground lies; all of the tile without one
  texts: Text[]
  mark?: Sign
}

export interface Cell extends Face {
  tile: Box // all that it covers
  large?: Face // while it is said: over all that still waits
  at?: number // when it is said; without one it is there with its scene
  quiet?: boolean // something else is loud at that moment
  edge: Edge
  points?: boolean // to the next one
}

export interface Cells {
  id: string
  kind: string
  cells: Cell[]
  start: number // when the first one comes in
  atOnce?: boolean // in place of what its own scene has shown so far: only another scene closes over that from an edge
  leaves?: number
  until: number
  motion: Motion
  attributes?: Element['attributes']
}

const within = (box: Box, { left, top }: Box): Box => ({ ...box, left: box.left - left, top: box.top - top })
const placed = (box: Box, more = '') => `${inlineStyle({ ...box })}${more}`

const linesOf = (lines: Line[], motion: Motion): Content =>
  lines.map(line => element('div', { class: 'line', style: typeOf(line) }, lettered(line.text, motion)))

export const DIGIT = 0.6 // type sizes that one is wide
const FILLS = 1.2 // type sizes of a figure that is as high as its box

/** A text may make way for the presenter's window: its mark goes along, and is no higher. */
const beside = ({ content, box, size }: Sign, { top, height }: Box): Sign => ({
  content,
  box: { ...box, top, height },
  size: Math.min(size, FILLS * height),
})

function cellElement({ grid }: Stage, cell: Cell, { motion }: Cells, order: number): Element {
  const { tile, large = cell, at, quiet, points } = cell
  const ground = (kind: string, { mark, texts, panel = tile }: Face, spoken: Motion, ...more: Content[]) => {
    const set = texts.map(text => ({ ...setText(text, grid), kind: [text.at, text.names && 'name'] }))
    const sign = mark && (mark.above ? mark : beside(mark, set[0]!.box))
    const size = sign && `;font-size:${sign.size.toFixed(2)}px`
    const closer = sign ? DIGIT * (mark.size - sign.size) : 0
    const said = set.map(({ box, lines, kind }) => {
      const style = placed(within({ ...box, left: box.left - closer }, panel))
      return element(
        'div',
        { class: ['say', ...kind].filter(Boolean).join(' '), 'data-story-text': '', style },
        linesOf(lines, spoken),
      )
    })
    return element(
      'div',
      { class: `ground ${kind}`, style: placed(within(panel, tile)) },
      sign && element('b', { class: 'mark', style: placed(within(sign.box, panel), size) }, sign.content),
      said,
      more,
    )
  }
  const arrow = points ? element('i', { class: 'arrow' }) : undefined
  const faces =
    at === undefined
      ? ground(cell.panel ? 'calm' : 'deep', cell, 'slide')
      : [
          ground('calm waits', cell, 'slide', arrow),
          quiet ? undefined : ground('loud', large, motion, large === cell ? arrow : undefined),
        ]
  return element('div', { class: cell.panel ? 'tile lined' : 'tile', style: placed(tile, `;z-index:${order}`) }, faces)
}

export function drawCells(stage: Stage, drawn: Cells): Drawn {
  const { id, kind, cells, start, atOnce, leaves, until, motion, attributes } = drawn
  const { pace, frame } = stage
  const block: Block = {
    id,
    kind: `cells ${kind}`,
    track: 3,
    start,
    end: until,
    attributes,
    content: cells.map((cell, i) => cellElement(stage, cell, drawn, cell.texts.length && cells.length - i)),
  }
  const steps = cells.flatMap((cell, i): Step[] => {
    const target = `#${id}>:nth-child(${i + 1})`
    const { edge, at, quiet } = cell
    const moved = { target, at: start + 0.05 * i, duration: QUICK * pace, frame, edge }
    const gone =
      leaves === undefined ? [] : [leave({ target, at: leaves + 0.03 * i, duration: 0.35 * pace, frame, edge })]
    const comes = atOnce ? [] : [arrive(moved)]
    if (at === undefined) return [...comes, ...gone]
    const loud = `${target}>.loud`
    const first = at > start ? Math.max(at, start + 0.05 * i + 0.25 * pace) : start
    const shown: Step = { target: `${target}>.calm>:is(.say,.mark)`, to: { opacity: 1 }, at: first }
    if (quiet) return [...comes, shown, ...gone]
    const length = Math.min(0.55 * pace, (until - first) / 2)
    const following = cells.slice(i + 1).find(other => other.at !== undefined)?.at
    const next = Math.max(following ?? until, first + length + 0.1) // it has come before it goes
    // What is said at once comes with its ground: it would run after it, with a bare strip between them. Where that would
    // leave it cut to its tile, while it has the room of those that follow, it comes by itself.
    const withGround = arrive(moved, motion)
    const said =
      first === start && !atOnce && !(following && withGround.to.clipPath)
        ? [withGround]
        : [...comes, ...takeOver({ ...moved, target: loud, at: first, duration: length }, motion)]
    if (spells(motion)) said.push(spell({ target: loud, frame, at: first + 0.2 * pace, duration: 0.5 }, motion))
    if (next < until) said.push({ ...shown, at: first + length }, { target: loud, to: { opacity: 0 }, at: next })
    return [...said, ...gone]
  })
  return { blocks: [block], steps }
}

export const css = `
.cells{--edge:color-mix(in srgb,var(--text) 25%,var(--background));position:absolute;inset:0;z-index:1}
.tile{position:absolute;background:var(--background)}
.lined{background:var(--edge)}
.ground{position:absolute;background-color:var(--ground);color:var(--ink)}
.say{position:absolute;display:flex;flex-direction:column;justify-content:center}
.say.top{justify-content:flex-start}
.say.bottom{justify-content:flex-end}
.name>.line{width:max-content;padding:0 .25em;background:var(--ink);color:var(--ground)}
.mark{position:absolute;display:flex;align-items:center;line-height:.8;letter-spacing:-.05em}
.waits>.say{opacity:0}
.waits>.mark{opacity:.28}
.arrow{position:absolute;left:calc(9*var(--u));top:100%;border:solid transparent;border-width:calc(2.2*var(--u)) calc(3.6*var(--u)) 0;border-top-color:var(--edge)}`
