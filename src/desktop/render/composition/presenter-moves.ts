import { inTurn } from '../../../shared/video/message.ts'
import type { Block, Drawn, Step, Style } from './document.ts'
import { type Box, bottomOf, inset, rightOf } from './geometry.ts'
import { HAIR, NEARER } from './grid.ts'
import { element } from './markup.ts'
import { quietMoments } from './rhythm.ts'
import { type PlottedScene, type Standing, usualPresenter } from './scene-plot.ts'
import type { Stage } from './stage.ts'

// The talk fills the frame, closes to a round window while a scene needs the room, or moves aside for a material.
// It always stands over what a scene lays on the frame, and beneath the strips.

const TARGET = '#main-video'

/** Where the talk's own picture stands, and how much of it is cut out around the face, in pixels of the talk. */
interface Place {
  x: number
  y: number
  scale: number
  radius: number
}

const middleOf = ({ left, top, width, height }: Box) => ({ x: left + width / 2, y: top + height / 2 })

/** The picture as it fills the frame, or so much nearer to the face. */
function whole(stage: Stage, nearer = 0): Place {
  const { frame, fills } = stage.grid
  const { x, y } = focusOf(stage)
  const radius = 1.02 * Math.hypot(Math.max(x, frame.width - x), Math.max(y, frame.height - y))
  const scale = Math.round(100 * (fills.scale + nearer)) / 100
  const shift = (from: number, middle: number) => from - 2 * Math.round((middle * nearer) / 2)
  return { x: shift(fills.x, x), y: shift(fills.y, y), scale, radius }
}

/** What the round window shows: a part of the picture that fills it. Of a head too large for that, rather chin than hair. */
function focusOf({ grid: { head, frame } }: Stage): { x: number; y: number; radius: number } {
  const [top, bottom] = [Math.max(0, head.top), Math.min(frame.height, bottomOf(head))]
  const [left, right] = [Math.max(0, head.left), Math.min(frame.width, rightOf(head))]
  const [x, y, height] = [(left + right) / 2, (top + bottom) / 2, bottom - top]
  const edge = Math.min(x, y, frame.width - x, frame.height - y)
  const wanted = Math.max(0.52 * height, Math.min(0.7 * height, edge))
  const radius = Math.min(wanted, frame.width / 2, frame.height / 2)
  const hair = Math.max(0, HAIR * head.height - (top - head.top))
  const within = (value: number, size: number) => Math.max(radius, Math.min(size - radius, value))
  return { x: within(x, frame.width), y: within(y + Math.min(hair, wanted - radius), frame.height), radius }
}

function round(stage: Stage, window: Box): Place {
  const { x, y, radius } = focusOf(stage)
  const scale = window.width / 2 / radius
  const to = middleOf(window)
  return { x: to.x - x * scale, y: to.y - y * scale, scale, radius }
}

/** The part of the frame that a material leaves the presenter. */
export function roomBeside(standing: Standing, { grid: { frame, head, shape } }: Stage): Box {
  const { width, height } = frame
  if (standing === 'right') {
    const across = Math.min(0.62 * width, Math.max(0.5 * width, 1.25 * head.width))
    return { left: width - across, top: 0, width: across, height }
  }
  const down = Math.min(
    0.72 * height,
    Math.max((shape === 'upright' ? 0.54 : 0.6) * height, 0.2 * height + 1.06 * head.height),
  )
  return { left: 0, top: height - down, width, height: down }
}

function aside(standing: Standing, stage: Stage): Place {
  const { head, frame, floor } = stage.grid
  const room = roomBeside(standing, stage)
  const free = { ...room, height: floor - room.top }
  const scale = Math.max(
    room.width / frame.width,
    room.height / frame.height,
    Math.min(1, (0.94 * free.width) / head.width, (0.94 * free.height) / head.height),
  )
  const [from, to] = [middleOf(head), middleOf(standing === 'right' ? room : free)]
  const within = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value))
  const x = within(to.x - from.x * scale, rightOf(room) - frame.width * scale, room.left)
  const y = within(to.y - from.y * scale, bottomOf(room) - frame.height * scale, room.top)
  return { ...whole(stage), x, y, scale }
}

function placeOf(standing: Standing, stage: Stage): Place {
  const window = windowOf(standing, stage)
  if (window) return round(stage, window)
  return standing === 'full' ? whole(stage) : aside(standing, stage)
}

function windowOf(standing: Standing, { grid }: Stage): Box | undefined {
  const windows: Partial<Record<Standing, Box>> = {
    full: grid.around,
    circle: grid.window,
    beside: grid.beside,
    opening: grid.opening?.window,
  }
  return windows[standing]
}

const cut = ({ radius }: Place, stage: Stage): string => {
  const { frame } = stage.grid
  // A radius in percent is measured on the frame's diagonal over the root of two. The animation library takes a
  // trailing zero for a part of the unit, so numbers are written without.
  const percent = (part: number, size: number) => `${Math.round((part / size) * 1e5) / 1e3}%`
  const { x, y } = focusOf(stage)
  const size = percent(radius * Math.SQRT2, Math.hypot(frame.width, frame.height))
  return `circle(${size} at ${percent(x, frame.width)} ${percent(y, frame.height)})`
}

/** How the talk stands before anything moves it. */
export function basePresenter(scenes: PlottedScene[], stage: Stage): Style {
  const place = placeOf(staysOf(scenes, stage)[0]!.standing, stage)
  const transform = `translate(${place.x}px,${place.y}px) scale(${place.scale})`
  return { transform, transformOrigin: '0 0', clipPath: cut(place, stage), zIndex: 3 }
}

interface Stay {
  standing: Standing
  from: number
  to: number
}

/** Where the presenter stands from when on. */
function staysOf(scenes: PlottedScene[], { plan, selection, pace }: Stage): Stay[] {
  const usual = usualPresenter(selection)
  const stays: Stay[] = [{ standing: usual, from: 0, to: plan.duration }]
  const go = (standing: Standing, from: number) => {
    const last = stays.at(-1)!
    if (last.standing === standing) return
    if (last.from < from) {
      last.to = from
      stays.push({ standing, from, to: plan.duration })
    } else last.standing = standing
  }
  for (const { entry, standing, moves, returns, until, asides } of scenes) {
    if (!moves) continue
    go(standing, entry.start)
    for (const aside of asides) {
      if ('shows' in aside) continue
      go(usual, aside.start)
      go(standing, aside.end)
    }
    if (returns) go(usual, Math.max(entry.start + pace, until - pace))
  }
  return stays
}

function move(stay: Stay, before: Stay, stage: Stage): Step[] {
  const { pace } = stage
  const { standing, from: at } = stay
  const [isRound, wasRound] = [stay, before].map(({ standing }) => !!windowOf(standing, stage))
  const { radius: _, ...place } = placeOf(standing, stage)
  const duration = Math.min(pace, stay.to - at)
  const moved: Step = { target: TARGET, to: place, at, duration, ease: 'power3.inOut' }
  const clipPath = cut(placeOf(standing, stage), stage)
  // The picture closes round the face before it goes, and opens after it has come.
  if (isRound) return [{ target: TARGET, to: { clipPath }, at, duration: 0.7 * duration, ease: 'power3.out' }, moved]
  if (!wasRound) return [moved]
  return [
    moved,
    { target: TARGET, to: { clipPath }, at: at + 0.3 * duration, duration: 0.7 * duration, ease: 'power3.in' },
  ]
}

/** What is seen around a large window. */
export const surroundings = (id: string, end: number): Block => {
  const content = element('div', { class: 'tile whole loud' })
  return { id, kind: 'cells', track: 1, start: 0, end, content }
}

/** The ring that cuts the window out of the grounds behind it. */
function ring({ from, to }: Stay, window: Box, n: number, { unit, pace, plan }: Stage): Drawn {
  const width = 1.8 * unit
  const start = from && from + 0.87 * pace
  const end = to < plan.duration ? to : plan.duration
  if (end - start < 0.3) return { blocks: [], steps: [] }
  const { left, top, width: size } = window
  const box = { left: left - width, top: top - width, width: size + 2 * width, height: size + 2 * width }
  const id = `ring-${n}`
  return {
    blocks: [{ id, kind: 'ring', track: 1, start, end, style: box }],
    steps: start
      ? [
          {
            target: `#${id}`,
            from: { scale: 0.8 },
            to: { scale: 1 },
            at: start,
            duration: 0.2 * pace,
            ease: 'power2.out',
          },
        ]
      : [],
  }
}

/** Where a sentence brings nothing new, the picture cuts nearer to the face, and back with the next. */
function cuts(stays: Stay[], scenes: PlottedScene[], stage: Stage): Step[] {
  const { plan, pace } = stage
  const news = [
    ...(plan.title ? [Math.min(3, plan.duration)] : []),
    ...plan.emphasis.map(({ start }) => start),
    ...scenes.flatMap(({ entry, until }) => [
      entry.start,
      until,
      ...(entry.kind === 'message' ? inTurn(entry.message.items, entry.end).map(({ start }) => start) : []),
    ]),
  ].sort((a, b) => a - b)
  return stays.flatMap(({ standing, from, to }) => {
    if (standing !== 'full' || !stage.grid.mayComeNearer) return []
    const start = from && from + pace
    const times = [start, ...news.filter(time => time > start && time < to), to]
    const quiet = times.slice(1).flatMap((until, k) => quietMoments(stage, times[k]!, until))
    return quiet.map((at, k): Step => {
      const { radius: _, ...place } = whole(stage, k % 2 ? 0 : NEARER - 1)
      return { target: TARGET, to: place, at }
    })
  })
}

/** The very first picture is on the move: it comes from a little nearer, or grows in its window. */
function opens({ standing, to: end }: Stay, stage: Stage): Step[] {
  const window = windowOf(standing, stage)
  if (!window && (standing !== 'full' || !stage.grid.mayComeNearer)) return []
  const { radius: _, ...from } = window ? round(stage, inset(window, 0.02 * window.width)) : whole(stage, NEARER - 1)
  const { radius: __, ...to } = placeOf(standing, stage)
  return [{ target: TARGET, from, to, at: 0, duration: Math.min(end, 1.2 * stage.pace), ease: 'power3.out' }]
}

export function movePresenter(scenes: PlottedScene[], stage: Stage): Drawn {
  const stays = staysOf(scenes, stage)
  const rings = stays.flatMap((stay, n) => {
    const window = windowOf(stay.standing, stage)
    return window ? [ring(stay, window, n, stage)] : []
  })
  const steps = [
    ...opens(stays[0]!, stage),
    ...stays.slice(1).flatMap((stay, i) => move(stay, stays[i]!, stage)),
    ...cuts(stays, scenes, stage),
  ]
  return {
    blocks: [
      ...(stage.grid.around ? [surroundings('surroundings', stage.plan.duration)] : []),
      ...rings.flatMap(({ blocks }) => blocks),
    ],
    steps: [...rings.flatMap(({ steps }) => steps), ...steps.toSorted((a, b) => a.at - b.at)],
  }
}

export const css = `
.ring{position:absolute;border-radius:50%;background:var(--background);border:calc(.5*var(--u)) solid var(--accent);z-index:2}`
