import { aloneUntil, fromTheStart, type Message } from '../../../shared/video/message.ts'
import { LINE_HEIGHT } from '../../../shared/video/typesetting.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, settle } from './arrivals.ts'
import { type Cell, type Cells, drawCells } from './cells.ts'
import { type Drawn, inlineStyle, join } from './document.ts'
import { drawFigure } from './figure.ts'
import type { Grid } from './grid.ts'
import { element } from './markup.ts'
import { headingCell, rowCells, sideCells } from './row-cells.ts'
import { classOf, type PlottedScene } from './scene-plot.ts'
import { setText } from './set-text.ts'
import type { Stage } from './stage.ts'

// What is said beside the round window: strips fill the frame.

export function drawStageScene(
  message: Message,
  scene: PlottedScene,
  stage: Stage,
  motion: Motion,
  counts: boolean,
): Drawn {
  const { pace } = stage
  const { id, position, leaves, until, entry, comes } = scene
  // A presenter on the way to the window is first seen to go.
  const start = entry.start && entry.start + (comes ? 0.4 * pace : 0)
  const common = {
    id,
    kind: `story-scene story-${classOf(scene, message)}`,
    start,
    leaves,
    until,
    motion,
    window: true,
    attributes: { 'data-story-items': message.items.length },
  }
  const told = aloneUntil(message, start, until)
  const ground = message.items.length || position % 2 === 0 ? 'deep' : 'calm'
  const alone = (more: Partial<Common>) => drawPoster(stage, message.heading, { ...common, ...more }, ground)
  if (told === until) return alone({})
  const items = fromTheStart(message.items, told)
  const all = drawMessage(stage, { ...message, items }, { ...common, start: told, counts })
  return told > start ? join([alone({ id: `${id}-lead`, until: told + pace }), all]) : all
}

type Common = Omit<Cells, 'cells'>

function drawMessage(stage: Stage, message: Message, common: Common & { counts: boolean }): Drawn {
  if (message.kind === 'figure') return drawFigure(stage, message, common)
  return drawCells(stage, { ...common, cells: cellsOf(message, stage.grid) })
}

function cellsOf({ kind, heading, items, numbered, before, flows }: Message, grid: Grid): Cell[] {
  const { body, floor } = grid
  const title = heading ? [headingCell(grid, heading, body.top, 17)] : []
  if (kind === 'sides') return [...title, ...sideCells(grid, items, !!heading)]
  const area = heading ? body : { ...body, top: 0, height: floor }
  if (!heading || items.length > 1) return [...title, ...rowCells(grid, area, items, { numbered, before, flows })]
  const top = (kind === 'claim' ? 0.55 : 0.4) * floor
  return [
    headingCell(grid, heading, top, kind === 'claim' ? 44 : 34),
    ...rowCells(grid, { ...body, top, height: floor - top }, items, {
      most: kind === 'claim' ? 14 : 40,
      ...(before !== undefined && { numbered, before }),
    }),
  ]
}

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
    steps: [
      start
        ? arrive({ target: `#${id}>.tile`, at: start, duration: 0.55 * pace, frame }, motion)
        : settle(`#${id} .poster`, -4 * grid.unit, pace),
    ],
  }
}

export const css = `
.whole{inset:0;background-color:var(--ground)}
.poster{position:absolute}
.poster>.line{width:max-content;padding:0 .14em 0 var(--side);background-color:var(--ground);color:var(--ink)}`
