import { inMilliseconds } from '../../../shared/seconds.ts'
import { aloneUntil, fromTheStart, itemsOf, type Message, READ } from '../../../shared/video/message.ts'
import type { Entry, Showing, Telling } from './scene-plot.ts'
import type { Stage } from './stage.ts'

// Every two or three seconds there is something new to look at. Where what is said brings nothing, the picture changes.

const RESTS = { calm: 3, balanced: 2.5, brisk: 2 } // seconds

/** The moments between two news at which something has to change: with a phrase where one begins soon. */
export function quietMoments({ plan, selection }: Stage, from: number, to: number, least = READ): number[] {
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

type Said = Message['items'][number]

const itemsIn = (message: Message, start: number, end: number): Said[] =>
  fromTheStart(message.items, aloneUntil(message, start, end))

/** Over the talk there is room for what was said last, or for the figure without which its notes say nothing. */
const lastOf = ({ kind, heading, figure, items }: Message, said: Said | undefined, at: number): Message => ({
  kind: kind === 'claim' ? kind : 'rows',
  heading,
  items: said ? [{ ...(figure ? items[0]! : said), at }] : [],
})

/** While a scene beside the window waits for its next item, the talk fills the frame. */
export interface Aside {
  start: number
  end: number
  message: Message
}

export function asidesOf({ start, end, message }: Telling, stage: Stage): Aside[] {
  const items = itemsIn(message, start, end)
  return items.flatMap(({ at }, k) => {
    const last = items[k - 1]
    const [quiet] = quietMoments(stage, last?.at ?? start, at)
    return quiet ? [{ start: quiet, end: at, message: lastOf(message, last, quiet) }] : []
  })
}

/** Beside a presenter who never fills the frame, what was said last does. */
export function postersOf({ start, end, message }: Telling, stage: Stage): Aside[] {
  const items = itemsIn(message, start, end)
  return items.flatMap(({ text, at }, k) => {
    const until = items[k + 1]?.at ?? end
    const [quiet] = quietMoments(stage, at, until)
    return quiet ? [{ start: quiet, end: until, message: { kind: 'words', heading: text, items: [] } }] : []
  })
}

/** A scene beside the window that has said everything ends over the talk. `end`: when the next one follows. */
export function withEnding(entry: Telling, end: number, stage: Stage): Telling[] {
  const { start, message } = entry
  const last = itemsIn(message, start, end).at(-1)
  const [at] = quietMoments(stage, last?.at ?? start, end)
  if (!at) return [entry]
  return [
    { ...entry, end: at },
    { ...entry, start: at, standing: 'full', atOnce: true, message: lastOf(message, last, at) },
  ]
}

const LOOKED_AT = 2 // seconds more than a text needs

/** A picture that has been looked at, with all its notes, gives way to the talk, too; a film goes on by itself. */
export function withTalk(entry: Showing, end: number, stage: Stage): Entry[] {
  const { start, scene, insert } = entry
  if (!scene || stage.plan.inserts[insert]!.kind !== 'image') return [entry]
  const noted = itemsOf(scene).at(-1)?.at ?? start
  const [at] = quietMoments(stage, Math.max(start + LOOKED_AT, noted), end)
  if (!at) return [entry]
  const message: Message = { kind: 'words', heading: scene.heading, items: [] }
  return [
    { ...entry, end: at },
    { kind: 'message', start: at, end: entry.end, scene, message, standing: 'full', atOnce: true },
  ]
}

/** The large window in which a video opens leaves once its title has been read; earlier when a small one follows soon. */
export function withOpening(entry: Telling, end: number, stage: Stage, next?: Entry): Telling[] {
  const { message } = entry
  const opening: Telling = { ...entry, start: 0, standing: 'opening' }
  const least = READ + stage.pace
  const closes = next && 'scene' in next && next.scene?.presenter === 'circle'
  const latest = closes ? inMilliseconds(Math.max(READ, end - least)) : end
  const [quiet = latest] = quietMoments(stage, 0, end, least)
  const at = Math.min(quiet, itemsIn(message, 0, end)[0]?.at ?? end)
  if (inMilliseconds(end - at) < least) return [opening]
  return [
    { ...opening, end: at, message: { kind: 'words', heading: message.heading, items: [] } },
    { ...entry, start: at, standing: 'full' },
  ]
}
