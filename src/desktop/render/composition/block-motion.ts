/*
 * Turns the life of a block into timed steps: an entrance that depends on its motion and a fade
 * that ends with the block. `lettered` prepares the text and `enter` addresses the letters by
 * their class, so both must agree on when a text is split. Nothing is played here; the steps only
 * name targets, times and styles.
 */
import type { Motion } from '../../../shared/video/visual-elements.ts'
import type { Step, Style } from './document.ts'
import type { Size } from './geometry.ts'
import { type Content, element } from './markup.ts'
import type { BlockKind } from './option-choice.ts'
import { flowing, wordsOf } from './typography.ts'

// How a block comes, what moves while it stays, and how it goes.

export interface Entrance {
  /**
   * Without the #, which is added where steps are made.
   */
  id: string
  start: number
  end: number
  kind: BlockKind
  motion: Motion
  longest: number // seconds that the video's pace gives an entrance
  frame: Size
  /**
   * Matters for captions only: they get a short fade with a slight rise, whatever their motion is.
   */
  smart?: boolean
}

/** Text whose characters come one by one; where nothing moves them, it stays one text. */
export function lettered(text: string, motion: Motion, kind: BlockKind): Content {
  // With the word motion a caption stays whole and is scaled as one. The condition has to fit the
  // branches of `enter`, or steps would look for letters that don't exist.
  if (motion !== 'typewriter' && !(motion === 'word' && kind !== 'caption')) return flowing(text)
  const letter = (char: string) => element('span', { class: 'motion-letter' }, char)
  return wordsOf(text).map(word => {
    // Latin words and numbers stay together, everything else is split: AI视频 becomes AI, 视 and 频.
    const tokens = word.match(/[\da-z]+|\s|[^\da-z\s]/giu) ?? []
    return element('span', { class: 'clause' }, tokens.map(letter))
  })
}

// Four different insets, because a browser shortens equal ones and the library pairs numbers by their order.
const UNCLIPPED = 'inset(-4% -5% -6% -7%)'

/**
 * A motion without a line here simply fades in. Shifts are fractions of the frame: a slide in a
 * frame 1920 high starts 48 lower.
 */
const STARTS: Partial<Record<Motion, (frame: Size) => [from: Style, to: Style]>> = {
  slide: ({ height }) => [{ y: 0.025 * height }, { y: 0 }],
  zoom: () => [{ scale: 0.94 }, { scale: 1 }],
  word: () => [{ scale: 0.85 }, { scale: 1 }],
  // The right inset shrinks from 100%, so the block is uncovered from left to right.
  reveal: () => [{ clipPath: 'inset(-4% 100% -6% -7%)' }, { clipPath: UNCLIPPED }],
  push: ({ width }) => [{ x: 0.1 * width }, { x: 0 }],
  // Here it is the top inset, so the block is uncovered from the bottom up.
  wipe: () => [{ clipPath: 'inset(100% -5% -6% -7%)' }, { clipPath: UNCLIPPED }],
  iris: () => [{ clipPath: 'circle(0% at 50% 50%)' }, { clipPath: 'circle(150% at 50% 50%)' }],
  stack: ({ width, height }) => [
    { x: 0.035 * width, y: 0.025 * height, scale: 0.92 },
    { x: 0, y: 0, scale: 1 },
  ],
}

export function animate(entrance: Entrance): Step[] {
  const { id, start, end } = entrance
  // A block of 0.6 seconds fades during its last 0.2. Entrances from the table also take a third
  // at most, so the two never overlap.
  const exit = Math.min(0.3, (end - start) / 3)
  return [...enter(entrance), { target: `#${id}`, to: { opacity: 0 }, at: end - exit, duration: exit }]
}

function enter({ id, start, end, kind, motion, longest, frame, smart }: Entrance): Step[] {
  const length = end - start
  const target = `#${id}`
  const letters = `${target} .motion-letter`
  if (kind === 'caption' && smart) {
    const from = { opacity: 0, y: 0.006 * frame.height }
    return [
      { target, from, to: { opacity: 1, y: 0 }, at: start, duration: Math.min(0.2, length / 4), ease: 'power2.out' },
    ]
  }
  // The letters appear one after another within 0.45 of the block's time, but 0.8 seconds at most:
  // a block of 1 second is written after 0.45, one of 4 seconds after 0.8.
  if (motion === 'typewriter')
    return [
      {
        target: letters,
        from: { opacity: 0 },
        to: { opacity: 1 },
        at: start,
        duration: 0.01,
        spread: Math.min(0.8, 0.45 * length),
      },
    ]
  // The delay is per letter, so a long text takes longer: the last of 20 letters starts after
  // 0.665 seconds.
  if (motion === 'word' && kind !== 'caption') {
    const from = { opacity: 0, y: 0.012 * frame.height }
    const to = { opacity: 1, y: 0 }
    return [{ target: letters, from, to, at: start, duration: 0.38, stagger: 0.035, ease: 'power4.out' }]
  }
  const duration = Math.min(longest, length / 3)
  const [from, to] = STARTS[motion]?.(frame) ?? [{}, {}]
  const steps: Step[] = [
    { target, from: { opacity: 0, ...from }, to: { opacity: 1, ...to }, at: start, duration, ease: 'power3.out' },
  ]
  // Only the colour changes, because the underline is already there, transparent, in the styles
  // below. It appears while the text fades in.
  if (motion === 'line')
    steps.push({
      target,
      from: { textDecorationColor: 'transparent' },
      to: { textDecorationColor: 'var(--accent)' },
      at: start,
      duration,
    })
  return steps
}

/**
 * Transforms have no effect on plain inline elements, hence inline-block; `pre` keeps a letter
 * that is only a space from collapsing.
 */
export const css = `
.motion-letter{display:inline-block;white-space:pre}
.motion-line{text-decoration:underline .08em transparent;text-underline-offset:.18em}`
