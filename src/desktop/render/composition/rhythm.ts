import { aloneUntil, fromTheStart, type Message, READ } from '../../../shared/video/message.ts'
import type { Entry } from './scene-plot.ts'
import type { Stage } from './stage.ts'

// Every two or three seconds there is something new to look at. Where what is said brings nothing, the picture changes.

const RESTS = { calm: 3.5, balanced: 2.5, brisk: 1.5 } // seconds

type Timed = Pick<Stage, 'plan' | 'selection'>

/** The moments between two news at which something has to change: with a phrase where one begins soon. */
export function quietMoments({ plan, selection }: Timed, from: number, to: number, least = READ): number[] {
  const rest = RESTS[selection.pace]
  const phrases = [...(plan.subtitleCues ?? []), ...plan.cues].map(({ start }) => start).sort((a, b) => a - b)
  const moments: number[] = []
  for (let at = from + rest; to - at > least; at += rest) {
    const latest = Math.min(at + READ, to - least)
    at = phrases.find(start => start >= at && start <= latest) ?? at
    moments.push(at)
  }
  return moments
}

/** While a scene beside the window waits for its next item, the talk fills the frame with what was said last. */
export interface Aside {
  start: number
  end: number
  message: Message
}

const repeated = ({ heading }: Message, said: Message['items'][number] | undefined, at: number): Message => ({
  kind: 'rows',
  heading,
  items: said ? [{ ...said, at }] : [],
})

const itemsIn = (message: Message, start: number, end: number): Message['items'] =>
  fromTheStart(message.items, aloneUntil(message, start, end))

export function asidesOf({ start, end }: Entry, message: Message, stage: Timed): Aside[] {
  const items = itemsIn(message, start, end)
  return items.flatMap(({ at }, k) => {
    const [quiet] = quietMoments(stage, items[k - 1]?.at ?? start, at)
    return quiet ? [{ start: quiet, end: at, message: repeated(message, items[k - 1], quiet) }] : []
  })
}

/**
 * A scene that has said everything ends over the talk, and a window that opens the video leaves with its title.
 * `end`: when the next scene follows.
 */
export function inParts(entry: Entry, end: number, stage: Stage): Entry[] {
  if (entry.kind !== 'message') return [entry]
  const { start, message, standing } = entry
  const items = itemsIn(message, start, end)
  const opens = standing === 'opening'
  const told = opens ? (items[0]?.at ?? end) : end
  const least = opens ? READ + stage.pace : READ
  const [at = told] = quietMoments(stage, opens ? start : (items.at(-1)?.at ?? start), told, least)
  if (end - at < least) return [entry]
  if (!opens) {
    const last = repeated(message, items.at(-1), at)
    return [
      { ...entry, end: at },
      { ...entry, start: at, standing: 'full', atOnce: true, message: last },
    ]
  }
  const title: Message = { kind: 'words', heading: message.heading, items: [] }
  return [
    { ...entry, end: at, message: title },
    { ...entry, start: at, standing: 'full' },
  ]
}
