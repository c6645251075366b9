import { aloneUntil, fromTheStart, type Message, type MessageKind } from '../../../shared/video/message.ts'
import { LINE_HEIGHT, widthOf } from '../../../shared/video/typesetting.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, QUICK, settle } from './arrivals.ts'
import { type Cell, type Cells, drawCells } from './cells.ts'
import { type Drawn, inlineStyle, join } from './document.ts'
import { drawFigure } from './figure.ts'
import type { Grid } from './grid.ts'
import { element } from './markup.ts'
import { headingCell, rowCells } from './row-cells.ts'
import { classOf, comesAtOnce, type PlottedScene } from './scene-plot.ts'
import { setText, typeOf } from './set-text.ts'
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
  const { id, position, leaves, until, entry, comes, asides } = scene
  const { start } = entry
  const common = {
    id,
    kind: `story-scene story-${classOf(scene, message)}`,
    start,
    leaves,
    until,
    motion,
    atOnce: comes || comesAtOnce(entry), // it waits behind a talk that closes to its window
    attributes: { 'data-story-items': message.items.length },
  }
  // What is said while the talk fills the frame is there when the scene comes back.
  const isAway = (at: number) => asides.some(aside => at > aside.start && at <= aside.end)
  const early = message.items.map(item => (isAway(item.at) ? { ...item, at: item.at - pace - 0.1 } : item))
  // Nothing is read before the talk has begun to close.
  const seen = comes ? start + 0.15 * pace : start
  const ends = aloneUntil({ ...message, items: early }, seen, until)
  const told = ends > seen ? ends : start
  const ground = message.items.length || position % 2 === 0 ? 'deep' : 'calm'
  const alone = (more: Partial<Common>) => drawPoster(stage, message.heading, { ...common, ...more }, ground)
  if (told === until) return alone({})
  const items = fromTheStart(early, told)
  const all = DRAWINGS[message.kind](
    stage,
    { ...message, items },
    {
      ...common,
      start: told,
      atOnce: common.atOnce || told > start,
      counts,
    },
  )
  return told > start ? join([alone({ id: `${id}-lead`, until: told }), all]) : all
}

type Common = Omit<Cells, 'cells'>

type Draw = (stage: Stage, message: Message, common: Common & { counts: boolean }) => Drawn

const drawList: Draw = (stage, message, common) => drawCells(stage, { ...common, cells: cellsOf(message, stage.grid) })

const DRAWINGS: Record<MessageKind, Draw> = {
  rows: drawList,
  sides: drawList,
  claim: drawList,
  words: drawList,
  figure: drawFigure,
}

const A_LINE = 6 // type sizes: it stands above the window, and a claim has all the rest

function cellsOf({ kind, heading, items, numbered, flows }: Message, grid: Grid): Cell[] {
  const { body, floor } = grid
  const title = heading ? [headingCell(grid, heading, body.top, 17)] : []
  const area = heading ? body : { ...body, top: 0, height: floor }
  if (!heading || items.length > 1)
    return [...title, ...rowCells(grid, area, items, { numbered, flows, sides: kind === 'sides' })]
  const isClaim = kind === 'claim'
  const isLine = grid.shape === 'upright' && widthOf(items[0]!.text) <= A_LINE
  const top = (!isClaim ? 0.4 : isLine ? 0.63 : 0.55) * floor
  const large = headingCell(grid, heading, top, isClaim ? 44 : 34)
  const claimed = Math.max(...setText(large.texts[0]!, grid).lines.map(({ size }) => size)) / grid.unit
  const most = isClaim ? 0.85 * claimed : 40 // what adds to a claim stays smaller
  return [large, ...rowCells(grid, { ...body, top, height: floor - top }, items, { most })]
}

/** A sentence that fills the frame. */
function drawPoster(
  stage: Stage,
  text: string,
  { id, kind, start, atOnce, until, motion }: Common,
  ground: 'calm' | 'deep',
): Drawn {
  const { grid, frame, pace } = stage
  const top = 0.06 * frame.height
  const area = { left: grid.side, top, width: frame.width - 2 * grid.side, height: grid.floor - top }
  const { box, lines } = setText({ text, box: area, most: grid.shape === 'wide' ? 40 : 50 }, grid)
  const height = lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
  const content = lines.map(line =>
    element('div', { class: `line ${line.loud ? 'loud' : ground}`, style: typeOf(line) }, line.text),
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
      start && !atOnce
        ? arrive({ target: `#${id}>.tile`, at: start, duration: QUICK * pace, frame }, motion)
        : settle(`#${id} .poster`, -4 * grid.unit, pace, start),
    ],
  }
}

export const css = `
.whole{inset:0;background-color:var(--ground)}
.poster{position:absolute}
.poster>.line{width:max-content;padding:0 calc(2*var(--u)) 0 var(--side);background-color:var(--ground);color:var(--ink)}`
