import { LINE_HEIGHT } from '../../../shared/video/typesetting.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, spells } from './arrivals.ts'
import { type Cell, type Cells, drawCells } from './cells.ts'
import { type Drawn, inlineStyle, join } from './document.ts'
import { drawFigure } from './figure.ts'
import type { Grid } from './grid.ts'
import { element } from './markup.ts'
import type { Message } from './message.ts'
import { headingCell, rowCells, sideCells } from './row-cells.ts'
import type { PlottedScene } from './scene-plot.ts'
import { setText } from './set-text.ts'
import type { Stage } from './stage.ts'

// What is said beside the round window: strips fill the frame.

/** A heading that has the frame to itself for so long is worth a picture of its own. */
const ALONE = 1.5

export function drawStageScene(
  message: Message,
  scene: PlottedScene,
  stage: Stage,
  motion: Motion,
  counts: boolean,
): Drawn {
  const { pace } = stage
  const { position, leaves, until, entry, comes } = scene
  const id = `graphic-${position}`
  const type = entry.kind === 'message' && entry.scene ? named(entry.scene.type) : message.kind
  const { heading } = message
  // A video begins with its title.
  const items = message.items.map(item => (entry.start ? item : { ...item, at: Math.max(item.at, ALONE + 0.5) }))
  // A presenter on the way to the window is first seen to go.
  const start = entry.start && entry.start + (comes ? 0.4 * pace : 0)
  const common = {
    id,
    kind: `story-scene story-${type}`,
    start,
    leaves,
    until,
    motion,
    window: true,
    attributes: { 'data-story-items': items.length },
  }
  if (message.kind === 'words') return drawPoster(stage, heading, common, position % 2 ? 'calm' : 'deep')
  const begins = (items[0]?.at ?? start) - 0.5
  if (!heading || begins - start < ALONE) return drawMessage(stage, atOnce(message, start), { ...common, counts })
  const lead = { ...common, id: `${id}-lead`, leaves: undefined, until: begins + pace }
  return join([
    drawPoster(stage, heading, lead, 'deep'),
    drawMessage(stage, { ...message, items }, { ...common, start: begins, counts }),
  ])
}

/** Of two sides the first is there from the start: two question marks would say nothing. */
const atOnce = (message: Message, start: number): Message =>
  message.kind === 'sides'
    ? { ...message, items: message.items.map((item, k) => (k ? item : { ...item, at: Math.min(item.at, start) })) }
    : message

type Common = Omit<Cells, 'cells'>

function drawMessage(stage: Stage, message: Message, common: Common & { counts: boolean }): Drawn {
  if (message.kind === 'figure') return drawFigure(stage, message, common)
  return drawCells(stage, { ...common, cells: cellsOf(message, stage.grid) })
}

function cellsOf({ kind, heading, items, mark, flows }: Message, grid: Grid): Cell[] {
  if (kind === 'sides') return sideCells(grid, items)
  const { body, floor } = grid
  if (!heading) return rowCells(grid, { ...body, top: 0, height: floor }, items, { mark, flows })
  if (items.length > 1)
    return [headingCell(grid, heading, body.top, 17), ...rowCells(grid, body, items, { mark, flows })]
  const top = 0.4 * floor
  return [
    headingCell(grid, heading, top, 34),
    ...rowCells(grid, { ...body, top, height: floor - top }, items, { most: 40 }),
  ]
}

/** A type that a model named freely, as one class. */
const named = (name: string) => name.trim().replace(/\s+/g, '-')

/** A sentence that fills the frame. */
function drawPoster(
  stage: Stage,
  text: string,
  { id, kind, start, until, motion }: Common,
  ground: 'calm' | 'deep',
): Drawn {
  const { grid, frame, pace } = stage
  const top = 0.06 * frame.height
  const area = { left: grid.side, top, width: frame.width - 2 * grid.side, height: grid.floor - top }
  const { box, lines } = setText({ text, box: area, most: grid.shape === 'wide' ? 40 : 50 }, grid, true)
  const height = lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
  const content = lines.map(({ text, size, loud }) =>
    element('div', { class: `line ${loud ? 'loud' : ground}`, style: `font-size:${size.toFixed(2)}px` }, text),
  )
  const inner = { left: 0, top: top + Math.max(0, (box.height - height) / 2), width: frame.width, height }
  return {
    blocks: [
      {
        id,
        kind: `cells ${kind}`,
        track: 3,
        start,
        end: until,
        content: element(
          'div',
          { class: `tile whole ${ground}` },
          element('div', { class: 'poster', style: inlineStyle(inner) }, content),
        ),
      },
    ],
    steps: start
      ? [
          arrive(
            { target: `#${id}>.tile`, at: start, duration: 0.55 * pace, frame },
            spells(motion) || motion === 'line' ? 'slide' : motion,
          ),
        ]
      : [],
  }
}

export const css = `
.whole{inset:0;background-color:var(--ground)}
.poster{position:absolute}
.poster>.line{width:max-content;padding:0 .14em 0 var(--side);background-color:var(--ground);color:var(--ink)}`
