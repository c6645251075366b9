import { TURN, withoutTurns } from '../../../shared/video/line-breaks.ts'
import { type Message, shareOf } from '../../../shared/video/message.ts'
import { LINE_HEIGHT, saysTheSame, widthOf } from '../../../shared/video/typesetting.ts'
import { arrive, leave, QUICK } from './arrivals.ts'
import type { Cells } from './cells.ts'
import { type Count, type Drawn, inlineStyle, type Step } from './document.ts'
import type { Box } from './geometry.ts'
import { clearOfWindow } from './grid.ts'
import { element } from './markup.ts'
import { setText, typeOf } from './set-text.ts'
import type { Stage } from './stage.ts'

/**
 * One number as wide as the frame, below what it counts. A loud twin of all of it is uncovered from below as far as the
 * number says.
 */
export function drawFigure(
  stage: Stage,
  message: Message,
  { id, kind, start, atOnce, leaves, until, motion, attributes, counts }: Omit<Cells, 'cells'> & { counts: boolean },
): Drawn {
  const { figure = '', heading } = message
  const { grid, pace, frame } = stage
  const { side, floor, title, body } = grid
  const share = shareOf(figure)
  const top = heading ? body.top : 0.06 * frame.height
  const area = { left: side, top, width: frame.width - 2 * side, height: floor - top }
  const told = aboutFigure(message, start)
  const [clear = area] = clearOfWindow(area, grid)
  const upper = told.length && clear.height === area.height ? { ...clear, height: 0.7 * clear.height } : clear
  const size = Math.min(0.8 * upper.height, upper.width / Math.max(1, 0.96 * widthOf(figure)))
  const from = upper.top + upper.height / 2 + 0.58 * size
  const lower = { ...area, top: from, height: floor - from }
  const written = (text: string, box: Box, most: number) => {
    const set = setText({ text, box, most }, grid)
    const parts = withoutTurns(text).split(BETWEEN)
    if (parts.length > 1 && set.lines.length >= parts.length) {
      const widest = Math.max(...parts.map(widthOf))
      const size = Math.min(most * grid.unit, set.box.width / widest, set.box.height / (LINE_HEIGHT * parts.length))
      set.lines = parts.map(text => ({ text, size, loud: false })) // none runs on in the next line
    }
    const lines = set.lines.map(line => element('div', { class: 'line', style: typeOf(line) }, line.text))
    return element('div', { class: 'about', 'data-story-text': '', style: inlineStyle({ ...set.box }) }, lines)
  }
  const number = {
    class: 'figure',
    'data-story-text': '',
    style: `${inlineStyle({ ...upper })};font-size:${size.toFixed(2)}px`,
  }
  const content = [
    element('div', number, element('span', {}, figure)),
    told.map(({ text }) => written(text, lower, Math.min(26, (0.6 * size) / grid.unit))),
    heading ? written(heading, title, 17) : undefined,
  ]
  const twin = (ground: string) => element('div', { class: `measure ${ground}` }, content)
  const target = `#${id}`
  const at = start + (start ? 0.05 : 0)
  const both = (part: string) => `${target} ${part}`
  const rises = start + 0.45 * pace
  const steps: Step[] = [
    ...(atOnce ? [] : [arrive({ target: `${target}>.calm`, at: start, duration: QUICK * pace, frame })]),
    arrive({ target: both('.figure'), at, duration: 0.55 * pace, frame }, motion),
    {
      target: `${target}>.loud`,
      from: { clipPath: 'inset(100% 0% 0% 0%)' },
      to: { clipPath: `inset(${Math.round(100 - 100 * share)}% 0% 0% 0%)` },
      at: rises,
      duration: Math.min((share < 1 ? 1.2 : 0.6) * pace, (until - rises) / 2),
      ease: 'power3.out',
    },
    ...told.flatMap((about, k): Step[] => {
      const moved = { target: both(`.about:nth-child(${k + 2})`), duration: 0.55 * pace, frame }
      const next = told[k + 1]
      const comes = arrive({ ...moved, at: about.at })
      if (!next) return [comes]
      const goes = leave({ ...moved, at: next.at - 0.1, edge: 'right' }, 'power3.inOut')
      return [comes, goes, { target: moved.target, to: { opacity: 0 }, at: goes.at + moved.duration }] // the sheet still moves
    }),
  ]
  if (leaves !== undefined)
    steps.push(leave({ target: `${target}>.measure`, at: leaves, duration: 0.35 * pace, frame }))
  return {
    blocks: [
      { id, kind: `cells ${kind}`, track: 3, start, end: until, attributes, content: [twin('calm'), twin('loud')] },
    ],
    steps,
    counts: counts ? countsOf(message, both('.figure span'), rises, Math.min(1, until - rises)) : [],
  }
}

const BETWEEN = '，' // amounts as well as clauses

export const SEEN = 0.6 // seconds: less would only flash

/** All that has been said so far about a figure, besides its heading. */
function aboutFigure({ heading, items }: Message, start: number): Message['items'] {
  const parts = items.slice(1).filter(({ text }) => !saysTheSame(heading, text))
  const said = parts.map(({ at }, k) => {
    const texts = parts.slice(0, k + 1).map(part => part.text)
    const text = k ? texts.map(withoutTurns).join(BETWEEN + TURN) : texts[0]! // no amount parts from what it is for
    return { text, at: Math.max(at - 0.06, start + 0.35) }
  })
  return said.filter(({ at }, k) => k === said.length - 1 || said[k + 1]!.at - at > SEEN) // the next one has it, too
}

/** A figure rises to its value where that motion is among the choices: from the one that the heading names before it. */
export function countsOf(
  { figure = '', heading }: Pick<Message, 'figure' | 'heading'>,
  target: string,
  at: number,
  duration: number,
): Count[] {
  const [, digits, unit = ''] = /^(\d+(?:\.\d+)?)(.*)$/.exec(figure) ?? []
  if (!digits || /\d/.test(unit)) return [] // 110-130元, 9:00
  const value = Number(digits)
  const [, named] = (unit && /(\d+(?:\.\d+)?)\s*$/.exec(heading.split(unit)[0]!)) || []
  const from = /[从由到成]/.test(heading) && Number(named) !== value ? Number(named ?? 0) : 0
  return [{ target, value, ...(from && { from }), decimals: digits.split('.')[1]?.length ?? 0, unit, at, duration }]
}

export const css = `
.measure{position:absolute;inset:0;background-color:var(--ground);color:var(--ink)}
.figure{position:absolute;display:flex;flex-direction:column;justify-content:center;white-space:nowrap;line-height:.95;letter-spacing:-.05em;font-variant-numeric:tabular-nums}
.about{position:absolute;display:flex;flex-direction:column}`
