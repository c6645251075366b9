import type { Motion } from '../../../shared/video/visual-elements.ts'
import type { Ease, Step, Style } from './document.ts'
import type { Size } from './geometry.ts'
import type { Edge } from './grid.ts'
import { type Content, element } from './markup.ts'

// How a thing comes into the picture, and how it leaves. Nothing floats: it runs in from an edge or is uncovered.

interface Moved {
  target: string
  at: number
  duration: number
  frame: Size
  edge?: Edge
}

// Four different insets, because a browser shortens equal ones and the library pairs numbers by their order.
const UNCUT = 'inset(-4% -5% -6% -7%)'

const outside = ({ width }: Size, edge: Edge): number => (edge === 'left' ? -1.05 : 1.05) * width
const other = (edge: Edge): Edge => (edge === 'left' ? 'right' : 'left')

/** Whatever has no line here runs in from the edge: what its text or picture does besides is told elsewhere. */
const STARTS: Partial<Record<Motion, (frame: Size, edge: Edge) => [from: Style, to: Style]>> = {
  push: (frame, edge) => [{ x: outside(frame, other(edge)) }, { x: 0 }],
  stack: ({ height }) => [{ y: 0.9 * height }, { y: 0 }],
  zoom: () => [
    { scale: 0.5, opacity: 0 },
    { scale: 1, opacity: 1 },
  ],
  fade: () => [{ opacity: 0 }, { opacity: 1 }],
  reveal: (_, edge) => [
    { clipPath: edge === 'left' ? 'inset(-4% 100% -6% -7%)' : 'inset(-4% -5% -6% 100%)' },
    { clipPath: UNCUT },
  ],
  wipe: () => [{ clipPath: 'inset(-4% -5% 100% -7%)' }, { clipPath: UNCUT }],
  iris: () => [{ clipPath: 'circle(0% at 50% 50%)' }, { clipPath: 'circle(150% at 50% 50%)' }],
}

/** The first picture of a video is complete: what would arrive with it is there. */
const FIRST = 0.2

export function arrive({ target, at, duration, frame, edge = 'left' }: Moved, motion: Motion = 'slide'): Step {
  if (at < FIRST) return { target, to: { x: 0 }, at: 0 }
  const start = STARTS[motion]?.(frame, edge)
  if (!start) return { target, from: { x: outside(frame, edge) }, to: { x: 0 }, at, duration, ease: 'power4.out' }
  // What doesn't run in takes longer to be seen.
  const [from, to] = start
  return { target, from, to, at, duration: 1.6 * duration, ease: 'power3.out' }
}

/** Of a move of the presenter: while a sheet closes over another, the words of both are torn. */
export const QUICK = 0.36

/** Does a text with this motion run in from an edge? */
export const runsIn = (motion: Motion): boolean => !STARTS[motion] && !spells(motion)

/** What takes the place of something large is there at once, and on the move all the same. */
export function takeOver(moved: Moved, motion: Motion): Step[] {
  const { target, at, duration, frame, edge } = moved
  if (!runsIn(motion)) return [arrive(moved, motion)]
  const x = (edge === 'right' ? 0.05 : -0.05) * frame.width
  return [
    { target, from: { opacity: 0 }, to: { opacity: 1 }, at },
    { target: `${target}>*`, from: { x }, to: { x: 0 }, at, duration, ease: 'power4.out' },
  ]
}

/** What stands in the very first picture, or takes over at once, is complete, and on the move all the same. */
export const settle = (target: string, x: number, pace: number, at = 0): Step => ({
  target,
  from: { x },
  to: { x: 0 },
  at,
  duration: 0.8 * pace,
  ease: 'power4.out',
})

/** Out over an edge. */
export const leave = ({ target, at, duration, frame, edge = 'left' }: Moved, ease: Ease = 'power2.in'): Step => ({
  target,
  to: { x: outside(frame, edge) },
  at,
  duration,
  ease,
})

/** Motions that bring a text letter by letter. */
export const spells = (motion: Motion): boolean => motion === 'typewriter' || motion === 'word'

const TOKENS = /[\da-z]+|\s|[^\da-z\s]/giu

/** A line whose letters come one by one; where nothing moves them, it stays one text. */
export const lettered = (text: string, motion: Motion): Content =>
  spells(motion) ? text.match(TOKENS)!.map(letter => element('span', { class: 'letter' }, letter)) : text

export function spell({ target, at, duration, frame }: Moved, motion: Motion): Step {
  const letters = `${target} .letter`
  if (motion === 'typewriter')
    return { target: letters, from: { opacity: 0 }, to: { opacity: 1 }, at, duration: 0.01, spread: duration }
  const from = { opacity: 0, y: 0.03 * frame.height, scale: 0.4 }
  return {
    target: letters,
    from,
    to: { opacity: 1, y: 0, scale: 1 },
    at,
    duration: 0.3,
    stagger: 0.05,
    ease: 'power4.out',
  }
}

export const css = `
.letter{display:inline-block;white-space:pre;text-indent:0}`
