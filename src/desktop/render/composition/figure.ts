import { saysTheSame, widthOf } from '../../../shared/video/typesetting.ts'
import { arrive, leave, spells } from './arrivals.ts'
import type { Cells } from './cells.ts'
import { type Count, type Drawn, inlineStyle, type Step } from './document.ts'
import type { Box } from './geometry.ts'
import { element } from './markup.ts'
import type { Message } from './message.ts'
import { shareOf } from './message.ts'
import { READ } from './scene-plot.ts'
import { setText } from './set-text.ts'
import type { Stage } from './stage.ts'

/** One number as wide as the frame: a loud twin of all of it is uncovered from below as far as the number says. */
export function drawFigure(
  stage: Stage,
  message: Message,
  { id, kind, start, leaves, until, motion, attributes, counts }: Omit<Cells, 'cells'> & { counts: boolean },
): Drawn {
  const { figure = '' } = message
  const { grid, pace, frame, unit } = stage
  const { side, shape, floor } = grid
  const wide = shape === 'wide'
  const share = shareOf(figure)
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
  const told = aboutFigure(message, start, until).map(({ text, at }) => {
    const { box, lines } = setText({ text, box: lower, most: 26 }, grid, true)
    const said = lines.map(({ text, size }) =>
      element('div', { class: 'line', style: `font-size:${size.toFixed(2)}px` }, text),
    )
    return {
      at,
      element: element('div', { class: 'about', 'data-story-text': '', style: inlineStyle({ ...box }) }, said),
    }
  })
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
      told.map(about => about.element),
    )
  const target = `#${id}`
  const at = start + (start ? 0.05 : 0)
  const both = (part: string) => `${target} ${part}`
  const rises = start + 0.45 * pace
  const steps: Step[] = [
    arrive({ target: `${target}>.calm`, at: start, duration: 0.45 * pace, frame }),
    arrive(
      { target: both('.figure'), at, duration: 0.55 * pace, frame },
      spells(motion) || motion === 'line' ? 'slide' : motion,
    ),
    {
      target: `${target}>.loud`,
      from: { clipPath: 'inset(100% 0% 0% 0%)' },
      to: { clipPath: `inset(${Math.round(100 - 100 * share)}% 0% 0% 0%)` },
      at: rises,
      duration: Math.min(1.2 * pace, (until - rises) / 2),
      ease: 'power3.out',
    },
    ...told.flatMap((about, k): Step[] => {
      const moved = { target: both(`.about:nth-child(${k + 2})`), duration: 0.55 * pace, frame }
      const next = told[k + 1]
      const comes = arrive({ ...moved, at: about.at, edge: wide ? 'right' : 'left' }) // never over the figure
      return next ? [comes, leave({ ...moved, at: next.at - 0.1, edge: 'right' }, 'power3.inOut')] : [comes]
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

/** What stands below a figure: the heading until more is said, then all that has been said so far. */
function aboutFigure({ heading, items }: Message, start: number, until: number): Message['items'] {
  const parts = items.slice(1)
  const said = parts.map(({ at }, k) => {
    const text = parts.slice(0, k + 1).map(part => part.text)
    return { text: text.join('、'), at: Math.max(at - 0.06, start + 0.35) }
  })
  const first = { text: heading, at: start + 0.35 }
  const isSaid = !!said.length && saysTheSame(said[0]!.text, heading)
  const all = !heading ? said : isSaid ? [{ ...said[0]!, at: first.at }, ...said.slice(1)] : [first, ...said]
  // Without its heading nobody knows what a figure counts: what comes soon after it waits.
  if (all[1] && until - all[0]!.at >= 2 * READ) all[1].at = Math.max(all[1].at, all[0]!.at + READ)
  return all.filter(({ at }, k) => (all[k + 1]?.at ?? until) - at >= READ || k === all.length - 1)
}

/** A figure rises to its value where that motion is among the choices: from the one that the heading names before it. */
export function countsOf(
  { figure = '', heading }: Pick<Message, 'figure' | 'heading'>,
  target: string,
  at: number,
  duration: number,
): Count[] {
  const [, digits, unit = ''] = /^(\d+(?:\.\d+)?)(.*)$/.exec(figure) ?? []
  if (!digits) return []
  const value = Number(digits)
  const [, named] = (unit && /(\d+(?:\.\d+)?)\s*$/.exec(heading.split(unit)[0]!)) || []
  const from = /[从由到成]/.test(heading) && Number(named) !== value ? Number(named ?? 0) : 0
  return [{ target, value, ...(from && { from }), decimals: digits.split('.')[1]?.length ?? 0, unit, at, duration }]
}

export const css = `
.measure{position:absolute;inset:0;background-color:var(--ground);color:var(--ink)}
.figure{position:absolute;display:flex;flex-direction:column;justify-content:flex-end;white-space:nowrap;line-height:.95;letter-spacing:-.05em;font-variant-numeric:tabular-nums}
.about{position:absolute;display:flex;flex-direction:column}`
