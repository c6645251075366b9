import { namesAmount } from '../../../shared/video/dictionary.ts'
import { LINE_HEIGHT, type Line, poster } from '../../../shared/video/typesetting.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, leave, lettered, runsIn, settle, spell, spells } from './arrivals.ts'
import type { Drawn, Step } from './document.ts'
import type { Place } from './grid.ts'
import { type Content, element } from './markup.ts'
import { typeOf } from './set-text.ts'
import type { Stage } from './stage.ts'

// Large type over the talk: every line on a strip of colour that runs in from the edge of the picture.

export interface Strips {
  id: string
  kind: string
  text: string
  place: Place
  most?: number // the largest type, in hundredths of the shorter side
  start: number
  end: number
  motion: Motion
  top?: boolean // they hang from the upper end of their place
  quiet?: boolean // no line is loud
  opens?: boolean // it stands in the very first picture and only settles
  atOnce?: boolean // in place of what has stood there until then
  stays?: boolean // nothing takes it away
}

const MOST = 30

const linesIn = ({ width, height, indent }: Place, unit: number, text: string, most = MOST): Line[] =>
  poster(text, width - (indent ?? 6 * unit), height, most * unit)

/** The size that a text reaches in its place, in hundredths of the shorter side. */
export const largestIn = (place: Place, { unit }: Stage, text: string): number =>
  Math.max(...linesIn(place, unit, text).map(({ size }) => size)) / unit

/** A title's loud line is the one with the amount in it, wherever that stands. */
function callingOut(lines: Line[]): Line[] {
  const [amount, ...others] = lines.filter(({ text }) => namesAmount(text))
  return !amount || amount.loud || others.length ? lines : lines.map(line => ({ ...line, loud: line === amount }))
}

export function drawStrips(stage: Stage, strips: Strips): Drawn {
  const { unit, pace, frame } = stage
  const { id, kind, text, place, most, start, end, motion, top, quiet, opens, atOnce, stays } = strips
  const set = linesIn(place, unit, text, most)
  const lines = opens ? callingOut(set) : set
  const underlined = motion === 'line'
  const content = lines.map((line): Content => {
    const ground = line.loud && !quiet ? 'loud' : 'deep'
    const rule = underlined && line.loud ? element('i', { class: 'underline' }) : undefined
    return element('div', { class: `line ${ground}`, style: typeOf(line) }, lettered(line.text, motion), rule)
  })
  const { left, width, height, indent, centred } = place
  const moved = { frame, edge: place.edge }
  const gone = Math.min(0.25 * pace, (end - start) / 4)
  const steps = lines.flatMap((_, i): Step[] => {
    const target = `#${id}>:nth-child(${i + 1})`
    const late = Math.min(0.05 * i, (end - start) / 10)
    const length = Math.min(0.55 * pace, (end - start) / 3)
    const aside = centred ? 0 : (place.edge === 'left' ? -1 : 1) * unit
    const comes = opens
      ? settle(target, aside, pace)
      : atOnce && runsIn(motion)
        ? settle(target, 3 * aside, pace, start)
        : arrive({ ...moved, target, at: start + late, duration: length }, motion)
    const goes = leave({ ...moved, target, at: end - gone - late, duration: gone })
    return stays ? [comes] : [comes, goes]
  })
  if (spells(motion) && !opens) {
    const letters = {
      target: `#${id}`,
      frame,
      at: start + 0.3 * pace,
      duration: Math.min(0.8, 0.4 * (end - start)),
    }
    steps.push(spell(letters, motion))
  }
  if (underlined)
    steps.push({
      target: `#${id} .underline`,
      from: { scaleX: 0 },
      to: { scaleX: 1 },
      at: start + 0.5 * pace,
      duration: 0.8 * pace,
      ease: 'power2.inOut',
    })
  return {
    blocks: [
      {
        id,
        kind: `strips ${place.edge}${centred ? ' centred' : ''}${top ? ' top' : ''}${spells(motion) ? ' spelled' : ''} ${kind}`,
        track: 3,
        start,
        end,
        style: {
          left,
          top: place.top,
          height,
          width: centred ? frame.width : width,
          ...(indent && { '--side': `${indent.toFixed(2)}px` }),
        },
        content,
      },
    ],
    steps,
  }
}

/** A keyword on a tape across the picture. Only what is in it is tilted, so that the tape itself moves cheaply. */
export function drawTape(stage: Stage, { id, kind, text, place, start, end, motion }: Omit<Strips, 'most'>): Drawn {
  const { unit, pace, frame, grid } = stage
  const wide = grid.shape === 'wide'
  const tilt = 0.035 * place.width
  const room = Math.min(place.height - 2 * tilt, (wide ? 0.3 : 0.21) * frame.height)
  const lines = poster(text, place.width - 6 * unit, room - 4 * unit, 40 * unit)
  const height = lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 4 * unit)
  const content = lines.map(({ text, size }) =>
    element('div', { class: 'line', style: `font-size:${size.toFixed(2)}px` }, text),
  )
  const target = `#${id}>.band`
  const length = Math.min(0.55 * pace, (end - start) / 3)
  const gone = Math.min(0.35 * pace, (end - start) / 4)
  const across = wide ? { left: place.left, width: place.width } : { left: 0, width: frame.width }
  const from = wide ? place.edge : 'right' // beside the face it never crosses it
  return {
    blocks: [
      {
        id,
        kind: `tape ${kind}`,
        track: 3,
        start,
        end,
        style: { ...across, top: place.top + place.height - tilt - height, height },
        content: element('div', { class: 'band' }, element('div', { class: 'tilted loud' }, content)),
      },
    ],
    steps: [
      arrive({ target, at: start, duration: length, frame, edge: from }, motion),
      leave({ target, at: end - gone, duration: gone, frame, edge: place.edge }),
    ],
  }
}

export const css = `
.strips{position:absolute;display:flex;flex-direction:column;align-items:flex-start;justify-content:flex-end;z-index:4}
.strips.top{justify-content:flex-start}
.strips.right{align-items:flex-end}
.strips.centred{align-items:stretch;justify-content:center;text-align:center}
.line{white-space:nowrap}
.strips>.line{position:relative;padding:0 .14em 0 var(--side);background-color:var(--ground);color:var(--ink);border-radius:0 var(--radius) var(--radius) 0}
.strips.right>.line{padding:0 var(--side) 0 .14em;border-radius:var(--radius) 0 0 var(--radius)}
.strips.centred>.line{margin-bottom:-1px;padding:0 0 1px;border-radius:0}
.underline{position:absolute;left:var(--side);right:.14em;bottom:.06em;height:.07em;background:currentColor;transform-origin:0 50%}
.tape{position:absolute;z-index:4}
.band{position:absolute;inset:0}
.tilted{position:absolute;inset:0 -6%;display:flex;flex-direction:column;align-items:center;justify-content:center;rotate:-4deg;background:var(--ground);color:var(--ink)}`
