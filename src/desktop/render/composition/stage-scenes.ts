import { LINE_HEIGHT, widthOf } from '../../../shared/typesetting.ts'
import type { Motion } from '../../../shared/visual-elements.ts'
import { arrive, leave } from './arrivals.ts'
import { type Cell, drawCells } from './cells.ts'
import { type Count, type Drawn, inlineStyle, type Step } from './document.ts'
import { type Box, bottomOf, divide, inset, rightOf } from './geometry.ts'
import type { Grid } from './grid.ts'
import { type Content, element } from './markup.ts'
import { type Message, namedPart, shareOf } from './message.ts'
import type { PlottedScene } from './scene-plot.ts'
import { setText, type Text } from './set-text.ts'
import type { Stage } from './stage.ts'

// What is said beside the round window: strips fill the frame.

const tick: Content = element('svg', { viewBox: '0 0 24 24' }, element('path', { d: 'M3 13l6 6L21 5' }))

/** The lowest part of an upright frame runs on to its edge, behind the subtitles. */
const toEdge = (box: Box, { frame, shape, floor }: Grid): Box =>
  shape === 'wide' || bottomOf(box) < floor - 1 ? box : { ...box, height: frame.height - box.top }

const gapAbove = (tile: Box, gap: number): Box => ({ ...tile, top: tile.top + gap, height: tile.height - gap })

export function headingCell({ frame, head, body, unit }: Grid, text: string): Cell {
  const tile = { left: 0, top: 0, width: frame.width, height: body.top }
  return {
    tile,
    texts: [{ text, box: { ...head, height: Math.min(head.height, body.top - head.top - unit) }, most: 17 }],
    edge: 'left',
    past: 'right',
  }
}

export interface RowsLook {
  mark?: Message['mark']
  flows?: boolean
  most?: number
}

/** Rows below each other, or columns in a wide frame, as many as there are things to say. */
export function rowCells(
  grid: Grid,
  area: Box,
  items: Message['items'],
  { mark, flows, most = items.length > 2 ? 20 : 24 }: RowsLook,
): Cell[] {
  const { unit, side, shape } = grid
  const across = shape === 'wide' && area.width > 0.8 * grid.frame.width
  return divide(
    area,
    items.map(() => 1),
    across,
  ).map((place, k): Cell => {
    const { text, at } = items[k]!
    const tile = across ? place : toEdge(place, grid)
    const panel = gapAbove(tile, 0.8 * unit)
    const padLeft = place.left < unit ? side : 3 * unit
    const padRight = rightOf(place) > grid.frame.width - unit ? side : 3 * unit
    const inner = {
      left: place.left + padLeft,
      top: place.top + (across ? 4 : 2) * unit,
      width: place.width - padLeft - padRight,
      height: place.height - (across ? 7 : 3) * unit,
    }
    if (!mark) return { tile, panel, texts: [{ text, box: inner, most }], at, edge: 'left', past: 'right' }
    const size = across
      ? Math.min(30 * unit, 0.42 * inner.height)
      : Math.min((flows ? 0.84 : 1.1) * place.height, (flows ? 30 : 36) * unit, 0.4 * inner.width)
    const content = mark === 'tick' ? tick : String(k + 1)
    const sign = across
      ? { ...inner, height: 0.8 * size }
      : { ...inner, top: place.top + 0.8 * unit, height: place.height - 0.8 * unit }
    const taken = 0.6 * size + 2.4 * unit
    const say = across
      ? { ...inner, top: inner.top + 0.8 * size + 2 * unit, height: inner.height - 0.8 * size - 2 * unit }
      : { ...inner, left: inner.left + taken, width: inner.width - taken }
    return {
      tile,
      panel,
      texts: [{ text, box: say, most }],
      mark: { content, box: sign, size },
      at,
      edge: 'left',
      past: 'right',
      points: flows && !across && k < items.length - 1,
    }
  })
}

/** Two sides come from opposite edges; a single one takes all. */
function sideCells(grid: Grid, { heading, items }: Message): Cell[] {
  const { frame, unit, side, shape, floor } = grid
  const wide = shape === 'wide'
  const top = 0.05 * frame.height
  const area = { left: 0, top, width: frame.width, height: floor - top }
  const said = items.length > 1 ? items : [{ text: `${heading}：${items[0]!.text}`, at: items[0]!.at }]
  return divide(
    area,
    said.map(() => 1),
    wide,
  ).map((place, k): Cell => {
    const { text, at } = said[k]!
    const [name, say] = namedPart(text)
    const second = k > 0
    const whole = wide
      ? { ...place, top: 0, height: frame.height }
      : toEdge(k ? place : { ...place, top: 0, height: place.height + top }, grid)
    const shift = said.length > 1 ? side : 0
    const panel: Box = wide
      ? {
          left: place.left + (second ? unit : 0),
          width: place.width - unit,
          top: place.top + (second ? 5 * unit : 0),
          height: place.height - 5 * unit,
        }
      : {
          left: second ? shift : 0,
          width: frame.width - shift,
          top: place.top + (second ? 1.6 * unit : 0),
          height: bottomOf(whole) - place.top - (second ? 1.6 * unit : 0),
        }
    const free = { ...panel, height: Math.min(bottomOf(panel), bottomOf(place)) - panel.top }
    const inner = inset(free, second ? 4 * unit : side, 3 * unit)
    const [upper, lower] = divide(inner, say ? [1.25, 1] : [1, 0])
    const texts: Text[] = [{ text: name, box: upper!, most: 44 }]
    if (say) texts.push({ text: say, box: lower!, most: said.length > 1 ? 14 : 20 })
    const mark = { content: '？', box: inner, size: Math.min(0.8 * inner.height, 56 * unit) }
    return {
      tile: whole,
      panel,
      texts,
      waits: mark,
      at,
      edge: second ? 'right' : 'left',
      past: second ? 'right' : 'left',
    }
  })
}

export function drawStageScene(
  message: Message,
  scene: PlottedScene,
  stage: Stage,
  motion: Motion,
  counts: boolean,
): Drawn {
  const { grid, pace } = stage
  const { position, leaves, until, entry, comes } = scene
  const id = `graphic-${position}`
  const type = entry.kind === 'message' && entry.scene ? named(entry.scene.type) : message.kind
  const kind = `story-scene story-${type}`
  // A presenter on the way to the window is first seen to go.
  const start = entry.start && entry.start + (comes ? 0.4 * pace : 0)
  const common = {
    id,
    kind,
    start,
    leaves,
    until,
    motion,
    window: true,
    attributes: { 'data-story-items': message.items.length },
  }
  if (message.kind === 'figure') return drawFigure(stage, message, { ...common, counts })
  if (message.kind === 'chapter') return drawPoster(stage, message.items[0]!.text, common, position)
  if (message.kind === 'words' && !message.items.length) return drawPoster(stage, message.heading, common, position)
  if (message.kind === 'sides') return drawCells(stage, { ...common, cells: sideCells(grid, message) })
  const { heading, items, mark, flows } = message
  const single = items.length === 1
  const body = single
    ? { ...grid.body, top: 0.4 * grid.floor, height: 0.6 * grid.floor }
    : heading
      ? grid.body
      : { ...grid.body, top: 0, height: grid.floor }
  const title =
    single && heading
      ? [
          {
            ...headingCell({ ...grid, body, head: { ...grid.head, height: body.top } }, heading),
            texts: [
              { text: heading, box: { ...grid.head, height: body.top - grid.head.top - 2 * grid.unit }, most: 34 },
            ],
          },
        ]
      : heading
        ? [headingCell(grid, heading)]
        : []
  return drawCells(stage, {
    ...common,
    cells: [...title, ...rowCells(grid, body, items, { mark, flows, most: single ? 40 : undefined })],
  })
}

/** A type that a model named freely, as one class. */
const named = (name: string) => name.trim().replace(/\s+/g, '-')

type Common = Omit<Parameters<typeof drawCells>[1], 'cells'>

/** One number as wide as the frame: a loud twin of all of it is uncovered from below as far as the number says. */
function drawFigure(
  stage: Stage,
  { figure = '', items }: Message,
  { id, kind, start, leaves, until, motion, attributes, counts }: Common & { counts: boolean },
): Drawn {
  const { grid, pace, frame, unit } = stage
  const { side, shape, floor } = grid
  const wide = shape === 'wide'
  const share = shareOf(figure)
  const about = items
    .slice(1)
    .map(({ text }) => text)
    .join('、')
  const upper: Box = wide
    ? { left: side, top: 0.1 * frame.height, width: frame.width / 2 - side, height: 0.5 * frame.height }
    : { left: side, top: 0.08 * frame.height, width: frame.width - 2 * side, height: 0.33 * frame.height }
  const lower: Box = wide
    ? {
        left: 0.54 * frame.width,
        top: 0.1 * frame.height,
        width: 0.46 * frame.width - side,
        height: 0.5 * frame.height,
      }
    : { left: side, top: 0.43 * frame.height, width: upper.width, height: floor - 0.43 * frame.height }
  const size = Math.min(90 * unit, upper.height / 0.95, upper.width / Math.max(1, 0.94 * widthOf(figure)))
  const told = setText({ text: about, box: lower, most: 26 }, grid, true)
  const said = told.lines.map(({ text, size }) =>
    element('div', { class: 'line', style: `font-size:${size.toFixed(2)}px` }, text),
  )
  const twin = (ground: string) =>
    element(
      'div',
      { class: `measure ${ground}` },
      element(
        'div',
        {
          class: 'figure',
          'data-story-text': '',
          style: `${inlineStyle({ ...upper })};font-size:${size.toFixed(2)}px`,
        },
        element('span', {}, figure),
      ),
      element('div', { class: 'about', 'data-story-text': '', style: inlineStyle({ ...told.box }) }, said),
    )
  const target = `#${id}`
  const at = start + (start ? 0.05 : 0)
  const toldAt = Math.min(until - 0.8, Math.max(at + 0.3, (items[1]?.at ?? at) - 0.06))
  const both = (part: string) => `${target} ${part}`
  const rises = start + 0.45 * pace
  const steps: Step[] = [
    arrive({ target: `${target}>.calm`, at: start, duration: 0.45 * pace, frame }),
    arrive({ target: both('.figure'), at, duration: 0.55 * pace, frame }, motion === 'line' ? 'slide' : motion),
    {
      target: `${target}>.loud`,
      from: { clipPath: 'inset(100% 0% 0% 0%)' },
      to: { clipPath: `inset(${Math.round(100 - 100 * share)}% 0% 0% 0%)` },
      at: rises,
      duration: Math.min(1.2 * pace, (until - rises) / 2),
      ease: 'power3.out',
    },
    arrive({ target: both('.about'), at: toldAt, duration: 0.55 * pace, frame }),
  ]
  if (leaves !== undefined)
    steps.push(leave({ target: `${target}>.measure`, at: leaves, duration: 0.35 * pace, frame }))
  return {
    blocks: [
      { id, kind: `cells ${kind}`, track: 3, start, end: until, attributes, content: [twin('calm'), twin('loud')] },
    ],
    steps,
    counts: counts ? countsOf(figure, both('.figure span'), rises, Math.min(1, until - rises)) : [],
  }
}

/** A figure rises to its value where that motion is among the choices. */
export function countsOf(figure: string, target: string, at: number, duration: number): Count[] {
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(.*)$/.exec(figure) ?? []
  return digits
    ? [{ target, value: Number(digits), decimals: digits.split('.')[1]?.length ?? 0, unit: unit!, at, duration }]
    : []
}

/** A sentence that fills the frame. */
function drawPoster(stage: Stage, text: string, { id, kind, start, until, motion }: Common, position: number): Drawn {
  const { grid, frame, pace } = stage
  const top = 0.06 * frame.height
  const area = { left: grid.side, top, width: frame.width - 2 * grid.side, height: grid.floor - top }
  const { box, lines } = setText({ text, box: area, most: grid.shape === 'wide' ? 40 : 50 }, grid, true)
  const height = lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
  const content = lines.map(({ text, size, loud }) =>
    element(
      'div',
      { class: `line ${loud ? 'loud' : position % 2 ? 'calm' : 'deep'}`, style: `font-size:${size.toFixed(2)}px` },
      text,
    ),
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
          { class: `tile whole ${position % 2 ? 'calm' : 'deep'}` },
          element('div', { class: 'poster', style: inlineStyle(inner) }, content),
        ),
      },
    ],
    steps: start
      ? [
          arrive(
            { target: `#${id}>.tile`, at: start, duration: 0.55 * pace, frame },
            ['typewriter', 'word', 'line'].includes(motion) ? 'slide' : motion,
          ),
        ]
      : [],
  }
}

export const css = `
.measure{position:absolute;inset:0;background-color:var(--ground);color:var(--ink)}
.figure{position:absolute;display:flex;flex-direction:column;justify-content:flex-end;white-space:nowrap;line-height:.95;letter-spacing:-.05em;font-variant-numeric:tabular-nums}
.about{position:absolute}
.whole{inset:0;background-color:var(--ground)}
.poster{position:absolute}
.poster>.line{width:max-content;padding:0 .14em 0 var(--side);background-color:var(--ground);color:var(--ink)}`
