import { clamp, dice, ease, lerp } from '../drawing/brush.ts'
import { type Pose, type PresenterId, presenterIds } from '../drawing/presenter.ts'

/** Seconds after which a listener is back where they began. */
export const LOOP = 8
const TAU = Math.PI * 2

/** A slow drift that comes back to itself after LOOP seconds. */
const drift = (t: number, a: number, b: number, c: number) =>
  0.62 * Math.sin((TAU * t) / LOOP + a) +
  0.28 * Math.sin((TAU * 2 * t) / LOOP + b) +
  0.1 * Math.sin((TAU * 3 * t) / LOOP + c)

/** How far the lids are shut so long after a blink began: they fall in 80 ms and rise in 170. */
function lids(since: number): number {
  if (since < 0 || since > 0.29) return 0
  if (since < 0.08) return ease(since / 0.08)
  return since < 0.12 ? 1 : 1 - ease((since - 0.12) / 0.17)
}

const blinks: Record<PresenterId, number[]> = {
  ruoxi: [1.3, 4.6, 5.05],
  jingxing: [0.9, 5.9],
  wenqing: [2.2, 3.9, 7.1],
  songnian: [1.7, 6.2, 6.7],
}

/** Where the eyes go: from when, and to which x and y. */
const glances: [number, number, number][] = [
  [0, 0, 0],
  [2.5, 0.16, -0.04],
  [3.4, 0, 0],
  [6.1, -0.12, 0.05],
  [7, 0, 0],
]

function glance(t: number): [number, number] {
  const i = glances.findLastIndex(([from]) => from <= t)
  const [from, x, y] = glances[i]!
  const [, beforeX, beforeY] = glances.at(i - 1)!
  const k = ease((t - from) / 0.05)
  return [lerp(beforeX, x, k), lerp(beforeY, y, k)]
}

/** A living person who listens: repeats after LOOP seconds without a jump. */
export function idle(seconds: number, id: PresenterId): Partial<Pose> {
  const t = ((seconds % LOOP) + LOOP) % LOOP
  const s = 1.54 + presenterIds.indexOf(id) * 1.7
  const breath = 0.5 - 0.5 * Math.cos((TAU * 2 * t) / LOOP + 0.5 * Math.sin((TAU * 2 * t) / LOOP))
  return {
    breath,
    sway: 3.4 * drift(t, s, s + 2, s + 4),
    shoulders: 0.1 * drift(t, s + 1, s, s + 3),
    turn: 0.55 * drift(t, s + 2, s + 5, s + 1),
    tilt: 0.34 * drift(t, s + 4, s + 1, s + 2),
    nod: 0.4 * drift(t, s + 3, s + 4, s) + breath * 0.12,
    blink: Math.max(...blinks[id].map(from => lids(t - from))),
    gaze: glance(t),
    brows: 0.12 * drift(t, s, s + 1, s + 5),
    smile: 0.78 + 0.12 * drift(t, s + 5, s + 3, s),
  }
}

/** What is said between two pauses, in seconds; `mark` is the punctuation that follows. */
export interface Phrase {
  start: number
  end: number
  mark: string
}

/** A syllable that stands out. */
export interface Beat {
  at: number
  size: number // 0 to 1
}

interface Score {
  poses: { at: number; turn: number; tilt: number; nod: number }[]
  gestures: { from: number; to: number }[]
  blinks: number[]
  lifts: Beat[] // of the brows
  nods: Beat[]
  end: number
}

/** What a speaker's head, brows and hand do with a speech: plain lists of moments. */
export function score(phrases: Phrase[], beats: Beat[], id: PresenterId): Score {
  const end = phrases.at(-1)?.end ?? 0
  const roll = dice(phrases.length * 31 + presenterIds.indexOf(id) * 7 + Math.round(end * 10))
  const plan: Score = { poses: [], gestures: [], blinks: [], lifts: [], nods: [], end }
  let lastBlink = 0.4
  let lastGesture = -4
  let side = roll() < 0.5 ? -1 : 1
  for (const phrase of phrases) {
    const length = phrase.end - phrase.start
    side = roll() < 0.72 ? -side : side
    plan.poses.push({
      at: phrase.start - 0.18,
      turn: side * (0.25 + 0.5 * roll()),
      tilt: side * (roll() - 0.35) * 0.75,
      nod: (roll() - 0.4) * 0.5,
    })
    plan.lifts.push({ at: phrase.start + 0.2, size: 0.35 + 0.5 * roll() })
    if (phrase.start - lastGesture > 3.2 && length > 1.1 && roll() < 0.75) {
      lastGesture = Math.min(phrase.end + 0.15, phrase.start + 3.4)
      plan.gestures.push({ from: phrase.start - 0.1, to: lastGesture })
    }
    const breathes = /[。！？.!?\n]/.test(phrase.mark)
    const since = phrase.end - lastBlink
    if (since > (breathes ? 1.4 : 2.6)) plan.blinks.push((lastBlink = phrase.end + 0.02 + roll() * 0.1))
    else if (since > 5) plan.blinks.push((lastBlink = phrase.start + length * 0.6))
  }
  plan.nods = beats.map(({ at, size }) => ({ at, size: size * (0.5 + 0.8 * roll()) }))
  return plan
}

const bump = (x: number, width: number) => (Math.abs(x) < width ? 0.5 + 0.5 * Math.cos((Math.PI * x) / width) : 0)
const lifted = (moments: Beat[], t: number, width: number) =>
  moments.reduce((sum, { at, size }) => sum + size * bump(t - at, width), 0)

/** A listener's pose with what speaking adds to it; `share` 0 is the listener alone. The mouth is not in it. */
export function speaking(base: Partial<Pose>, t: number, plan: Score, share: number): Partial<Pose> {
  const { turn = 0, tilt = 0, nod = 0, brows = 0, shoulders = 0, sway = 0, smile = 0 } = base
  const rest = { at: 0, turn: 0, tilt: 0, nod: 0 }
  const i = plan.poses.findLastIndex(pose => pose.at <= t)
  const to = plan.poses[i] ?? rest
  const from = plan.poses[i - 1] ?? rest
  const k = ease((t - to.at) / 0.62)
  const home = share * (1 - ease((t - plan.end - 0.1) / 0.9))
  const now = (name: 'turn' | 'tilt' | 'nod') => lerp(from[name], to[name], k) * home
  const calm = lerp(1, 0.7, home)
  const beat = lifted(plan.nods, t - 0.04, 0.24) * share
  const hand =
    share *
    Math.max(
      0,
      ...plan.gestures
        .filter(g => t >= g.from && t <= g.to + 0.75)
        .map(g => Math.min(ease((t - g.from) / 0.55), 1 - ease((t - g.to) / 0.7))),
    )
  const talks = t < (plan.poses[0]?.at ?? 0) ? 0 : home
  return {
    ...base,
    turn: turn * calm + now('turn') * 0.8,
    tilt: tilt * calm + now('tilt') * 0.8,
    nod: nod * calm + now('nod') + beat * 0.85,
    brows: brows + lifted(plan.lifts, t, 0.42) * 0.9 * share + beat * 0.18,
    shoulders: shoulders + beat * 0.12 + hand * 0.12,
    sway: sway + now('turn') * 3,
    blink: Math.max(0, ...plan.blinks.map(from => lids(t - from))),
    smile: lerp(smile, 0.42, talks * 0.85),
    hand: clamp(hand),
    wrist: hand * (0.35 * Math.sin(t * 2.1) + beat * 0.9),
  }
}
